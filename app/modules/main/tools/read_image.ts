// The tool that shows the vision model an image file, and sends it elsewhere for any other file.
import { stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { messageOf } from '../../../common/error-text';
import { IMAGE_EXTS } from '../media/image-bytes';
import { pictureForModel, readPicture } from '../media/picture-for-model';
import { pathOf, placeForReading } from '../permissions/resolve-write-path';
import { defineTool } from './tool-sdk';
import { ZID_TOOL_DESCRIPTIONS } from './zid-tool-descriptions';

const fail = (error: string) => ({ success: false, error });

export default defineTool({
  name: 'read_image',
  description: ZID_TOOL_DESCRIPTIONS.read_image,
  risk: 'safe',
  timeoutMs: 30_000,
  concurrencySafe: true,
  parameters: {
    type: 'object',
    properties: {
      file_path: {
        type: 'string',
        description: '要读取的图片路径（；绝对路径，或相对于当前工作目录）',
      },
      path: { type: 'string', description: '（兼容旧调用）同 file_path；新代码请用 file_path' },
    },
    required: [],
  },
  async run(params, ctx) {
    const path = pathOf(params);
    if (!path) return fail('缺少 file_path（要读取的图片路径不能为空；旧代码可继续用 path 作为别名）');
    const place = placeForReading(path, params, ctx?.workspaceDir);
    const status = await stat(place).catch(() => undefined);
    if (!status) return fail(`找不到这个文件：「${path}」——请先用 ls 或 glob 确认真实路径（不要凭空猜路径）`);
    if (!status.isFile()) return fail(`「${path}」不是一个文件（可能是目录）——要看目录里有什么请用 ls`);
    const extension = extname(path).toLowerCase();
    // Saved screenshots have none.
    if (extension && !IMAGE_EXTS.includes(extension)) {
      return fail(
        `「${path}」不是图片（扩展名 ${extension}）。本工具只认 .jpg / .jpeg / .png / .gif / .webp；看文本文件请用 \`read\`（它能自动识别 UTF-8/GBK）。`,
      );
    }
    try {
      const bytes = await readPicture(place);
      const picture = await pictureForModel(bytes, place);
      return { success: true, type: 'image', ...picture, path, bytes: bytes.length };
    } catch (error) {
      return fail(`读取图片失败：${messageOf(error, '未知错误')}`);
    }
  },
});
