// Lets the page take part in its own tool runs: the bridge's objects are read-only, so `executeTool` calls hooks.
import type { ChannelClient } from '../channels';
import type { ToolInstruction } from '../modules/main/tool-types';
import { quietly } from './relay';

type Hook = (instruction: ToolInstruction) => unknown;

/** Lives as long as the page: every page load runs the bridge anew. */
const __vqrOwnerHooks: Hook[] = [];

export function registerExecuteToolHook(hook: unknown): boolean {
  if (typeof hook !== 'function') return false;
  if (!__vqrOwnerHooks.includes(hook as Hook)) __vqrOwnerHooks.push(hook as Hook);
  return true;
}

/** Hooks watch a run, they don't shape it: each gets a copy of its own. */
export const executeToolWithHooks = (ipc: ChannelClient) => (instruction: ToolInstruction) => {
  for (const hook of __vqrOwnerHooks) quietly(() => hook(structuredClone(instruction)));
  return ipc.invoke('execute-tool', instruction);
};
