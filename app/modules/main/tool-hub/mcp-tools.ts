// What cloud agents bring along: their tool servers and the tools that these offer.

export interface McpTool {
  name: string;
  description: string;
  parameters: Record<string, unknown>;
  externalOnly?: boolean;
}

/** The tools of all connected servers; nothing here connects one yet. */
export const getMcpTools = (): McpTool[] => [];
