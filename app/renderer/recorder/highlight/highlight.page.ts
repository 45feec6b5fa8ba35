// The frame around the element under the pointer, or around the window that was chosen.
import type { RecorderChannels } from '../../../channels/recorder-pages';
import { shortControlType } from '../control-type';
import { byId } from '../elements';

declare const recorder: RecorderChannels<'highlight'>;

recorder.on('rpa-hl', ({ name, controlType, locked }) => {
  const kind = shortControlType(controlType);
  byId('label').textContent = (kind && `${kind} `) + (name ? `「${name}」` : '');
  document.body.classList.toggle('locked', locked === true);
});
