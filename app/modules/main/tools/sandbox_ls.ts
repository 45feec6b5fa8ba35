// The tool that shows what the conversation's own folder holds.
import { setImmediate as nextTurn } from 'node:timers/promises';
import { onThread } from '../../../common/on-thread';
import { getSandboxScopeDir, getVideoOutDir } from '../data/rpa-paths';
import { listSandbox, type SandboxFile } from '../media/sandbox-tree';
import { workspaceFault } from '../permissions/workspace-fault';
import { defineTool } from './tool-sdk';

export default defineTool({
  name: 'sandbox_ls',
  description: `List what the working folder (sandbox) of the current conversation holds. Call this first instead of guessing paths with a shell listing. Products and materials lie directly in that folder, flat: there are no agreed subfolders. Returns the name, size and relative path of each file, to be used as exact paths in the command, speech, transcription and video tools. \`subdir\` lists one relative subpath.

【何时用】想知道当前对话自己的工作目录里有哪些文件和产物。

【不要用】列任意目录（用 ls）。

【返回】条目清单：文件和子目录。`,
  risk: 'safe',
  timeoutMs: 30_000,
  concurrencySafe: true,
  parameters: {
    type: 'object',
    properties: {
      subdir: { type: 'string', description: '只列这个相对子路径；不传则列整个沙盒' },
      absolute: {
        type: 'boolean',
        description: '为 true 时每行给出绝对路径，可直接粘进命令',
        default: false,
      },
    },
    required: [],
  },
  async run({ subdir, absolute }, ctx) {
    const fault = workspaceFault(ctx?.workspaceDir);
    if (fault) return { success: false, error: fault };
    const sandboxDir = getSandboxScopeDir() || getVideoOutDir();
    const module = require.resolve('../media/sandbox-tree');
    const tree = await onThread(module, listSandbox, sandboxDir, subdir ?? '', absolute === true);
    if (tree.notFound) return { success: true, sandboxDir, empty: true, notFound: true, text: tree.text };
    const { text, ways, sizes, isEmpty } = tree;
    const files: SandboxFile[] = [];
    for (const piece of ways) {
      for (const rel of piece.split('\0')) files.push({ rel, size: sizes[files.length]!, isDir: false });
      await nextTurn();
    }
    // Without data of its own, the result would hold all of this twice.
    return { success: true, sandboxDir, files, empty: isEmpty, text, data: null };
  },
});
