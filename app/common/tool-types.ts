// The records that travel between the page, the tool hub, the registry and the tools.
import type { ChildProcess } from 'node:child_process';

export interface ToolStep {
  id: string;
  type: string;
  params?: Record<string, unknown>;
  description?: string;
}

/** What a page hands to `execute-tool`. */
export interface ToolInstruction {
  execute_id?: string;
  instructions: { steps?: ToolStep[] };
  convKey?: string;
  silent?: boolean;
  permission_level?: string;
  workspace_dir?: string;
  allowed_categories?: string[];
  pipeline_done?: string[];
  fast_mode?: boolean;
  session_id?: string;
  task_id?: string;
  preset?: string;
}

export interface StepResult {
  step_id: string;
  type: string;
  description?: string;
  success?: boolean;
  [member: string]: unknown;
}

export interface ExecuteReply {
  execute_id?: string;
  results: StepResult[];
}

export interface ProgressEvent {
  tool?: string;
  phase: string;
  [member: string]: unknown;
}

/** Built anew for every step and handed to the tool's run. */
export interface ToolContext {
  progress(event: ProgressEvent): void;
  step_id: string;
  /** A cancel ends the child with all that it has started. */
  registerChild(child: ChildProcess): void;
  /**
   * How work learns that the user has cancelled it, or that nobody waits for it any more: between two steps it asks here
   * (`endIfCancelled`). For a wait, `abortable` makes a signal of it, and a child process goes to `registerChild`.
   * Installs and downloads of the engines belong to no tool step: theirs is `canceled` in their slots.
   */
  isCancelled(): boolean;
  convKey: string | null;
  permissionLevel: string | null;
  workspaceDir: string;
  allowedCategories: string[];
  pipelineDone: string[] | null;
  fastMode: boolean;
  sessionId: string;
  taskId: string;
}

export type Risk = 'safe' | 'write' | 'danger';

/** The subset of JSON Schema in which tools declare their parameters; the bounds only inform the model. */
export interface ParameterSchema {
  type?: 'string' | 'number' | 'integer' | 'boolean' | 'object' | 'array';
  description?: string;
  properties?: Readonly<Record<string, ParameterSchema>>;
  required?: readonly string[];
  additionalProperties?: boolean;
  items?: ParameterSchema;
  enum?: readonly unknown[];
  default?: unknown;
  minimum?: number;
  maximum?: number;
}

export type ObjectSchema = ParameterSchema & { type: 'object' };

type ValueOf<S> = S extends { enum: readonly (infer Value)[] }
  ? Value
  : S extends { type: 'string' }
    ? string
    : S extends { type: 'number' | 'integer' }
      ? number
      : S extends { type: 'boolean' }
        ? boolean
        : S extends { type: 'array'; items: infer Item }
          ? ValueOf<Item>[]
          : S extends { type: 'object' }
            ? ParametersOf<S>
            : unknown;

type RequiredName<S> = S extends { required: readonly (infer Name)[] } ? Name : never;

/** What a tool's run may rely on after the check: a parameter that is not required may be missing or null. */
export type ParametersOf<S> = S extends { properties: infer Fields }
  ? { [Name in keyof Fields as Name extends RequiredName<S> ? Name : never]: ValueOf<Fields[Name]> } & {
      [Name in keyof Fields as Name extends RequiredName<S> ? never : Name]?: ValueOf<Fields[Name]> | null;
    }
  : Record<string, unknown>;

/**
 * A tool's own work; its result is normalised afterwards. The relay channels call tools without a context, so every
 * member of it may be missing.
 */
export type ToolRun<P = Record<string, unknown>> = (params: P, ctx?: Partial<ToolContext>) => unknown;

export interface ToolDefinition<S extends ObjectSchema = ObjectSchema> {
  /** Lower-case letters, digits and underscores. */
  name: string;
  /** For the model: what the tool does, when to use it and when not, what it answers. */
  description: string;
  parameters: S;
  risk: Risk;
  run: ToolRun<ParametersOf<S>>;
  timeoutMs?: number;
  concurrencySafe?: boolean;
  aliases?: readonly string[];
  whenNotToUse?: string;
  /** Fields that every result should have; a result without them is logged. */
  output?: { schema: Record<string, { type?: string; required?: boolean }> };
}

export interface ToolSchema {
  name: string;
  description: string;
  parameters: ParameterSchema;
  risk?: Risk;
  timeoutMs?: number;
  concurrencySafe?: boolean;
  whenNotToUse?: string;
  aliases?: string[];
  /** Belongs to a connected MCP server. */
  mcp?: boolean;
}

export interface ToolError {
  code: string;
  message: string;
  hint: string;
  retryable: boolean;
}

export interface ToolEffect {
  verified: boolean | null;
  method: string;
  ratio: number | null;
  reason: string;
  hint: string;
}

/** The one shape in which every tool built with the kit answers; its own fields stay on top. */
export interface ToolResult {
  ok: boolean;
  success: boolean;
  summary: string;
  data: unknown;
  truncated: boolean;
  hint: string;
  duration_ms: number;
  outcome: string;
  error: ToolError | null;
  effect: ToolEffect;
  inferred?: true;
  [field: string]: unknown;
}

/** What a tool module exports. Records of `defineTool` also carry the hidden members `__vqrTool` and `_rawRun`. */
export interface ToolRecord<P = Record<string, unknown>> {
  schema: ToolSchema;
  run(params?: P, ctx?: Partial<ToolContext>): Promise<ToolResult>;
  readonly _rawRun: ToolRun<P>;
  readonly __vqrTool: true;
}
