// Reads the text of a picture with the engine in the Python process.
import { existsSync } from 'node:fs';
import { isRecord } from '../../../common/is-record';
import { send } from '../processes/py_bridge';

const ENGINE_MS = 120_000;

const NO_TEXT_HINT =
  '【没认出文字 —— 这是正常结局，不是失败】可能该区域是纯图标/图片/空白。**不要反复重试 OCR**（同样的图结果一样）。要找图标类元素请用 gui_observe（它有 measure 那一路不依赖文字）。';

export type ReadText =
  | { success: true; text: string; words?: unknown; empty: boolean; hint: string }
  | { success: false; error: string; hint: string; raw: unknown };

/** Fails when there is no such file or the process doesn't answer. */
export async function readText(imagePath: string): Promise<ReadText> {
  if (!existsSync(imagePath)) throw new Error(`OCR 图片文件不存在: ${imagePath}`);
  const raw = await send('rapid_ocr', { imagePath }, ENGINE_MS);
  const fail = (error: string, hint: string) => ({ success: false as const, error, hint, raw });
  if (!isRecord(raw)) {
    return fail(
      'OCR 引擎返回了空结果（可能进程异常）',
      '引擎没吐出结果。可重试一次；仍失败则改用 gui_observe（它内部也调 OCR，但会同时用 measure 兜底）。',
    );
  }
  const { text, words, error } = raw;
  if (error) {
    return fail(
      `OCR 引擎报错：${error}`,
      '引擎报错。若是图片路径问题，确认文件存在且是 png/jpg；若是引擎问题，改用 image 直接看图。',
    );
  }
  if (typeof text !== 'string') {
    return fail(
      'OCR 引擎没返回文字内容（返回结构异常）',
      '返回结构不对。改用 gui_observe（它做了结构兼容）或 workspace_screenshot 的 ocr 参数。',
    );
  }
  const empty = !text.trim();
  const hint = empty ? NO_TEXT_HINT : foundHint(Array.isArray(words) ? words.length : 0);
  return { ...raw, text, success: true, empty, hint };
}

const foundHint = (count: number) =>
  `【已识别】${count} 个词块，每个都带位置（x/y/w/h），单位是**这张图片的像素**，不是屏幕坐标；要点击屏幕上的文字，请用 gui_observe 取坐标。若某些文字没认出来（小字/艺术字），缩小区域后重试通常更准；**但不要为了同一段文字反复截+反复 OCR**。`;
