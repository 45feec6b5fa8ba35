// The tool by which the model hands files to the user: the page shows a card for each.
import { stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { placeForReading } from '../permissions/resolve-write-path';
import { defineTool } from './tool-sdk';
import { ZID_TOOL_DESCRIPTIONS } from './zid-tool-descriptions';

const MAX_FILES = 8;

interface Deliverable {
  path: string;
  absPath: string;
  description: string;
  bytes: number;
}

export default defineTool({
  name: 'present',
  description: ZID_TOOL_DESCRIPTIONS.present,
  risk: 'safe',
  timeoutMs: 20_000,
  concurrencySafe: true,
  parameters: {
    type: 'object',
    properties: {
      files: {
        type: 'array',
        description: '要交付的文件列表，1～8 个，每个带 path 和 description',
        items: {
          type: 'object',
          properties: {
            path: {
              type: 'string',
              description: '文件路径；相对路径以当前工作目录为准；必须是已经存在的普通文件',
            },
            description: {
              type: 'string',
              description: '一句话说明这个文件是什么、讲了什么（显示在卡片上）',
            },
          },
        },
      },
    },
    required: ['files'],
  },
  async run({ files }, ctx) {
    if (files.length === 0) return failure('present 至少要有 1 个文件（收到 0 个）——要交付哪个文件就传哪个');
    if (files.length > MAX_FILES) {
      return failure(
        `present 一次最多 ${MAX_FILES} 个文件（收到 ${files.length} 个）——请挑最关键的几个，其余在正文里说明`,
      );
    }
    const declared: Deliverable[] = [];
    for (const [position, file] of files.entries()) {
      const path = (file.path ?? '').trim();
      if (!path) {
        return failure(`present 的第 ${position + 1} 个文件路径是空的——每个文件都必须给 path`);
      }
      const absPath = resolve(placeForReading(path, {}, ctx?.workspaceDir));
      const status = await stat(absPath).catch(() => undefined);
      if (!status) {
        return failure(
          `无法交付「${path}」：文件不存在。请先确认真的写成功了（用 ls 或 glob 看一眼），再调 present；**不要声明一个还没生成的文件**。`,
        );
      }
      if (!status.isFile()) {
        return failure(
          `无法交付「${path}」：这不是一个普通文件（可能是目录）。present 只能交付文件；要交付整个文件夹请分别列出里面的文件。`,
        );
      }
      declared.push({ path, absPath, description: (file.description ?? '').trim(), bytes: status.size });
    }
    return { success: true, files: declared, count: declared.length, output: receipt(declared) };
  },
});

const failure = (error: string) => ({ success: false, error });

const receipt = (files: Deliverable[]) =>
  [
    `✅ 已声明 ${files.length} 个交付文件：`,
    ...files.map(
      ({ path, description, bytes }) =>
        `· ${path}${description && ` — ${description}`}（${sizeText(bytes)}）`,
    ),
    '（用户会看到这些文件的卡片。接下来在回复正文里说明它们是什么即可。）',
  ].join('\n');

const sizeText = (bytes: number) => (bytes >= 1024 ? `${(bytes / 1024).toFixed(1)} KB` : `${bytes} B`);
