// Asks under which name, where and with what words a recording is saved.
import type { RecorderChannels } from '../../../channels/recorder-pages';
import { cleanName } from '../../../common/recorded-script';
import { byId, create } from '../elements';
import { toast, worked } from './notices';
import { state } from './state';

/**
 * Shows the form for saving, checks what was entered and sends name, folder and description to the
 * main process. openForm refuses an empty recording and loads the folders while the form is
 * already open. save checks the entries in turn and stops at the first one missing, and closes the
 * panel only after a successful reply. The name, the description and the folder chosen at first
 * come from what fetchSession stored.
 */
declare const recorder: RecorderChannels<'panel'>;

/**
 * Marks the choice of a new folder. It is never sent itself, because save puts the typed name in
 * its place.
 */
const NEW_FOLDER = '__new__';

const form = byId<HTMLFormElement>('form');
const folder = byId<HTMLSelectElement>('folder');
const [name, newFolder, description] = ['name', 'newFolder', 'description'].map(id =>
  byId<HTMLInputElement>(id),
) as [HTMLInputElement, HTMLInputElement, HTMLInputElement];

async function _fillFolderSelect(): Promise<void> {
  const reply = await recorder.invoke('rpa-list-folders');
  // If the folders can't be fetched, the root and the new folder can still be chosen.
  const folders = reply?.success ? reply.folders : [];
  const choice = (value: string, text: string) => create('option', { value, textContent: text });
  folder.replaceChildren(
    choice('', '（根目录 / 未分组）'),
    ...folders.map(each => choice(each, each)),
    choice(NEW_FOLDER, '＋ 新建文件夹…'),
  );
  // A folder that is no longer in the list falls back to the root.
  folder.value = folders.includes(state._sessFolder) ? state._sessFolder : '';
  // Setting the value from code fires no change event, so the field has to be hidden here.
  newFolder.hidden = true;
}

export function openForm(): void {
  if (!state.steps.length) {
    toast('没有可保存的步骤');
    return;
  }
  form.hidden = false;
  name.focus();
  name.select();
  void _fillFolderSelect();
}

function refuse(text: string, field?: HTMLInputElement): void {
  toast(text);
  field?.focus();
}

async function save(): Promise<void> {
  const plainName = cleanName(name.value);
  if (!plainName) return refuse('名称不能为空');
  const chosen = folder.value === NEW_FOLDER ? cleanName(newFolder.value) : folder.value;
  // The root has an empty value and passes. Only a new folder whose cleaned name is empty is
  // refused.
  if (!chosen && folder.value) return refuse('新文件夹名不能为空', newFolder);
  const words = description.value.trim();
  if (!words) return refuse('说明不能为空——写一句"这个脚本能干什么"', description);
  const reply = await recorder.invoke('rpa-save-session', plainName, chosen, words);
  // After a failure the form stays open with its entries, so saving can be tried again.
  if (!worked(reply, '保存失败')) return;
  // Folder work and name login give work/login; in the root, chosen is empty and adds no slash.
  toast(`✅ 已保存：${chosen && `${chosen}/`}${plainName}`);
  void recorder.invoke('rpa-close-panel');
}

folder.addEventListener('change', () => {
  newFolder.hidden = folder.value !== NEW_FOLDER;
  newFolder.focus();
});
form.addEventListener('submit', event => {
  // Otherwise the browser would submit the form itself and reload the page.
  event.preventDefault();
  void save();
});
byId('cancelSave').addEventListener('click', () => {
  form.hidden = true;
});
