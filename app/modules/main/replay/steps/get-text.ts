// The step that reads the text of a control.
import { getText } from '../../gui/rpa_replay_host';
import type { StepKindHandler } from '../records';

export const getElementText: StepKindHandler = async ({ element }) => {
  const text = await getText(element);
  const method = 'get_text';
  return text === null
    ? { result: { status: 'failed', text, method, error: '未读到文字' } }
    : { result: { status: 'ok', text, method, error: null }, text: { text } };
};
