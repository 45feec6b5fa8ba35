// What the agent really did in this run of the program. The pipeline's station checks read these lists as proof, and
// tell one that doesn't exist yet from an empty one. Nothing here is written to disk.

interface ToolCall {
  tool: string;
  sessionId: string;
  file: string;
  symbol: string;
  at: number;
}

interface MemoryRead {
  at: number;
  chars: number;
  /** Files that held at least one item, with their items and labels. */
  files: number;
  items: number;
  labels: string[];
  workspaceDir: string;
}

declare global {
  var __vqrToolCallLog: ToolCall[] | undefined;
  var __vqrMemoryReadLog: MemoryRead[] | undefined;
  var __vqrSelfcheckItems: string[] | undefined;
}

const TOOL_CALLS_KEPT = 200;
const MEMORY_READS_KEPT = 50;

function append<Entry>(journal: Entry[], entry: Entry, kept: number): Entry[] {
  journal.push(entry);
  if (journal.length > kept) journal.shift();
  return journal;
}

export function recordToolCall(call: ToolCall): void {
  globalThis.__vqrToolCallLog = append(globalThis.__vqrToolCallLog ?? [], call, TOOL_CALLS_KEPT);
}

export function recordMemoryRead(read: MemoryRead): void {
  globalThis.__vqrMemoryReadLog = append(globalThis.__vqrMemoryReadLog ?? [], read, MEMORY_READS_KEPT);
}

/** An empty list changes nothing: the items of the last read that found any stay. */
export function publishSelfcheckItems(items: string[]): void {
  if (items.length > 0) globalThis.__vqrSelfcheckItems = items;
}
