// The controls of windows, described for whoever acts on them: listed by the resident process, else by a script.
import { isRecord } from '../../../common/is-record';
import { type ControlListing, type ControlRequest, listControls } from './control-lister';
import { rectangleOf } from './element-cache';
import { list } from './uia-watch';

const DEFAULT_COUNT = 150;

type Wishes = { [Name in keyof ControlRequest]?: ControlRequest[Name] | null };

/** A handle wins over a title, which several windows may share. */
export async function describeControls(
  { hwnd, windowTitle, controlType, maxCount, includeFull }: Wishes,
  onStart?: Parameters<typeof listControls>[1],
): Promise<ControlListing & { isResident: boolean }> {
  const handle = hwnd?.trim() ?? '';
  const request: ControlRequest = {
    hwnd: handle,
    windowTitle: handle ? '' : windowTitle || '',
    controlType: controlType || '',
    maxCount: maxCount || DEFAULT_COUNT,
    includeFull: includeFull !== false,
  };
  const resident = await askSentinel(request);
  const { controls, ...rest } = resident ?? (await listControls(request, onStart));
  return { ...rest, controls: controls?.map(describe), isResident: resident !== undefined };
}

/** The process that lists controls without a new start. An empty answer is worth a second look. */
async function askSentinel(request: ControlRequest) {
  const answer = await list(request);
  const { controls, diag } = answer ?? {};
  if (Array.isArray(controls) && controls.length > 0) {
    return { controls, ...(diag ? { diagnosis: String(diag) } : {}) };
  }
  const reason = answer ? '哨兵返回 0 个控件，改走一次性枚举再确认' : '哨兵 3000ms 未返回，改走一次性枚举';
  console.log(`[rpa_uia] ${reason}（约 400ms）`);
  return undefined;
}

/** Numbers a control by its place in the list, and marks a text box. */
function describe(control: unknown, index: number): unknown {
  if (!isRecord(control)) return control;
  const rect = isRecord(control['rect']) ? control['rect'] : rectangleOf(control);
  const hasCentre = Number.isFinite(control['cx']) && Number.isFinite(control['cy']);
  const hasSize = rect && Number(rect['width']) > 0 && Number(rect['height']) > 0;
  return {
    ...control,
    ...inputBox(control),
    element_id: index + 1,
    ...(rect && { rect }),
    ...(!hasCentre && !hasSize && { clickable: false }),
  };
}

const INPUT_TYPE = /Edit|Document/;
const INPUT_CLASS = /^(Edit|RichEdit|TEdit|TextBox|Memo|TextArea)/;

/** Old text boxes tell their content as their name. */
function inputBox({ controlType, className, value, name }: Record<string, unknown>) {
  if (!INPUT_TYPE.test(String(controlType)) && !INPUT_CLASS.test(String(className))) return {};
  if (typeof value === 'string' && value) return { isInputBox: true, valueSource: 'value' };
  if (!name) return { isInputBox: true, valueSource: 'none' };
  return {
    isInputBox: true,
    valueSource: 'name',
    inputNote:
      '这是输入框，内容读在 name 字段（老式 Win32 Edit 控件特性；value 为空不代表没内容）。**不要据此判断"任务已完成"** —— 只有你自己调过 workspace_type 并拿到 effect_verified:true 才算。',
  };
}
