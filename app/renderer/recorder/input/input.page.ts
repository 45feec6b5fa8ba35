// Asks for the text that a step types.
import type { RecorderChannels } from '../../../channels/recorder-pages';
import { byId } from '../elements';

declare const recorder: RecorderChannels<'input'>;

const text = byId<HTMLTextAreaElement>('text');
text.focus();
byId('ok').addEventListener('click', () => recorder.invoke('rpa-input-submit', text.value));
byId('cancel').addEventListener('click', () => recorder.invoke('rpa-input-cancel'));
