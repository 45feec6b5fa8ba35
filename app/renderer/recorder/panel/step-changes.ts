// What the buttons of a step do.
import type { PendingView, StepPatch } from '../../../channels/recorder';
import type { RecorderChannels } from '../../../channels/recorder-pages';
import type { Failure } from '../../../channels/replies';
import { createEditor, type EditedField } from './editors';
import { toast, worked } from './notices';
import { state } from './state';
import { renderStep, type StepAction, setEditing, showSteps } from './step-list';

/**
 * Gives each button of a step its function, which takes the number of the step. Changes go to the
 * main process first, and the panel follows in different ways: a switch updates its own copy once
 * the reply is good, a confirmed form leaves that to the 'step-updated' event, and deleting or
 * moving replaces the whole list with the one in the reply. Only one form is open at a time, held
 * in state.editing.
 */
declare const recorder: RecorderChannels<'panel'>;

const edit = (index: number, patch: StepPatch) => recorder.invoke('rpa-edit-session-step', index, patch);

function openEditor(field: EditedField) {
  return (index: number) => {
    const step = state.steps.find(each => each.index === index);
    // A number without a step closes whatever form is open.
    setEditing(step ? { index, ...createEditor[field](step) } : null);
    const { element } = state.editing ?? {};
    // Comes after setEditing, since a form can be focused and scrolled to only once it is in the
    // page.
    element?.querySelector<HTMLElement>('input, textarea')?.focus();
    element?.closest('li')?.scrollIntoView({ block: 'nearest' });
  };
}

const closeEditor = () => setEditing(null);

/** The new values come back with the step. */
async function commitEdit(index: number): Promise<void> {
  // Read before closing, because closing clears state.editing and with it the way to the fields.
  // Without a step or a form there is no patch, and nothing is sent.
  const patch = state.steps[index - 1] && state.editing?.read();
  closeEditor();
  if (patch) worked(await edit(index, patch), '编辑失败');
}

const SWITCHES = {
  dialogSort: { on: '💬 已开对话分拣（回放产出【对方】/【我】）', off: '已关对话分拣（回纯文字）' },
  sendImage: {
    on: '🖼️ 已开截图喂模型（回放把区域截图给LLM看；模型无视觉时自动回文字）',
    off: '已关截图喂模型（只喂OCR文字）',
  },
};

function toggle(name: keyof typeof SWITCHES) {
  return async (index: number) => {
    const step = state.steps[index - 1];
    if (!step) return;
    // A missing member counts as off, so the first press turns it on.
    const value = !step[name];
    // The step is changed only after the main process has agreed, so a failure leaves the row as
    // it was.
    if (!worked(await edit(index, { [name]: value }), '切换失败')) return;
    step[name] = value;
    renderStep(index);
    toast(SWITCHES[name][value ? 'on' : 'off']);
  };
}

async function replaceSteps(reply: Promise<PendingView | Failure>, failure: string): Promise<void> {
  const session = await reply;
  // Deleting or moving shifts the numbers of other steps, so the whole list is shown anew rather
  // than one row.
  if (worked(session, failure)) showSteps(session.steps);
}

export const changeStep: Record<StepAction, (index: number) => unknown> = {
  text: openEditor('text'),
  scrollfind: openEditor('scrollfind'),
  delay: openEditor('delay'),
  confirm: commitEdit,
  cancel: closeEditor,
  dialogSort: toggle('dialogSort'),
  sendImage: toggle('sendImage'),
  delete: index => replaceSteps(recorder.invoke('rpa-delete-session-step', index), '删除失败'),
  // The text about the first row appears only if the failed reply brings no error of its own.
  up: index => replaceSteps(recorder.invoke('rpa-move-session-step', index, -1), '已在第一行'),
  down: index => replaceSteps(recorder.invoke('rpa-move-session-step', index, 1), '已在最后一行'),
};
