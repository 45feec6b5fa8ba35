// The tool that copies one file.
import { basename, dirname, join } from 'node:path';
import { stepsOf } from '../../../common/heartbeat';
import { copyOverFile } from '../files/copy-file';
import { isFolder } from '../files/file-kind';
import { makeFolder } from '../files/make-folder';
import {
  copyByCommand,
  failedTo,
  failIfTaken,
  judge,
  namesFolder,
  placeInWorkspace,
  refusalToChange,
} from '../permissions/file-change';
import { isUnapprovable } from '../permissions/sandbox-policy';
import { defineTool } from './tool-sdk';

export default defineTool({
  name: 'copy',
  description: `复制文件（填参数，别用 exec 写 copy/xcopy）——**原件保留**，另存一份。
【何时用】要留一份副本、换个名字另存、或改动前先备份。from 填源文件，to 填目标路径（目录或完整文件名都行）。
【不要用】不需要保留原件 → 用 move；要改内容 → 用 edit 或 write；要删除 → 用 delete。
【返回】只报告成功或失败。**不会覆盖**：目标已有同名文件时会拒绝；源不存在会提示先确认真实路径；目标目录不存在会**自动创建**。`,
  risk: 'write',
  parameters: {
    type: 'object',
    properties: {
      from: { type: 'string', description: '源文件路径（绝对路径或相对路径）——要确认它真实存在' },
      to: { type: 'string', description: '目标路径：只给目录=按原名存进去；给完整文件名=用新名字另存' },
    },
    required: ['from', 'to'],
  },
  async run(params, ctx) {
    const from = placeInWorkspace(params.from, ctx);
    const to = placeInWorkspace(params.to, ctx);
    const destination = isFolder(to) || namesFolder(params.to) ? join(to, basename(from)) : to;
    try {
      if (!isUnapprovable(judge('copy', to, ctx))) failIfTaken(from, destination, 'copy');
      if (isFolder(from)) throw new Error(isNoFile(from, to));
      const refusal = await refusalToChange('copy', to, ctx, destination);
      if (refusal) return refusal;
      const step = stepsOf('copy', ctx);
      makeFolder(dirname(destination));
      await copyOverFile(from, destination, copied => {
        failIfTaken(from, destination, 'copy');
        step(() => `已复制 ${Math.round(copied / 1_048_576)}MB`);
      });
      return { success: true };
    } catch (error) {
      return failedTo('复制', from, destination, error);
    }
  },
});

const isNoFile = (from: string, to: string) =>
  `「${from}」是目录，本工具只复制文件——整个目录请用 ${copyByCommand(from, to)}`;
