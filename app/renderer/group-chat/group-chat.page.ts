// The group chat's input, mentions and polling; the group and its messages are the front end's own scripts' business.
import type { VqrDesktop } from '../../bridge/desktop';

interface Member {
  name?: string;
  subject?: string;
}

// Globals of the front end's own scripts.
declare function api(path: string): Promise<{ user: unknown }>;
declare function loadGroup(): Promise<void>;
declare function loadMessages(polling?: boolean): Promise<boolean>;
declare function sendMessage(): void;
declare function disbandGroup(): void;
declare function exitGroup(): void;
declare function escapeHtml(text: string): string;
declare const groupData: { teacherMembers?: Member[] } | undefined;
declare const reportBizError: ((area: string, action: string, error: unknown) => void) | undefined;
declare let user: unknown;

const MAX_INPUT_HEIGHT = 120;
const POLL_MS = 1000;
const QUIET_POLL_MS = 5000;
const POLLS_UNTIL_QUIET = 5;

const byId = <Type extends HTMLElement>(id: string) => document.getElementById(id) as Type;
const input = byId<HTMLTextAreaElement>('input');

/** Inside the embedded frame the caret only shows after a fresh layout. */
function focusInput(): void {
  input.style.display = 'none';
  void input.offsetHeight;
  input.style.display = '';
  input.focus();
}

function focusAndClickInput(): void {
  focusInput();
  input.click();
}

function growInput(): void {
  input.style.height = 'auto';
  input.style.height = `${Math.min(input.scrollHeight, MAX_INPUT_HEIGHT)}px`;
}

let mentionList: HTMLElement | undefined;

function mentionListInBar(): HTMLElement {
  if (!mentionList) {
    mentionList = document.createElement('div');
    mentionList.className = 'mention-list';
    input.parentElement?.append(mentionList);
  }
  return mentionList;
}

/** The last "@" before the caret with what was typed after it. Chinese text puts no space before it. */
const typedMention = () => /@([^\s@]*)$/.exec(input.value.slice(0, input.selectionStart));

function membersMatching(typed: string): Required<Member>[] {
  const wanted = typed.toLowerCase();
  return (groupData?.teacherMembers ?? [])
    .map(({ name = '', subject = '' }) => ({ name, subject }))
    .filter(
      ({ name, subject }) =>
        name && !name.includes('总经办') && `${name}\n${subject}`.toLowerCase().includes(wanted),
    );
}

function mention(name: string): void {
  const typed = typedMention();
  if (!typed) return;
  input.setRangeText(`@${name} `, typed.index, input.selectionStart, 'end');
  focusInput();
  input.dispatchEvent(new Event('input', { bubbles: true }));
}

function mentionEntry({ name, subject }: Required<Member>): HTMLElement {
  const entry = document.createElement('button');
  entry.type = 'button';
  entry.innerHTML = `🤖 ${escapeHtml(name)} <small>${escapeHtml(subject)}</small>`;
  entry.addEventListener('click', () => mention(name));
  return entry;
}

function showMentions(): void {
  const typed = typedMention();
  const members = typed ? membersMatching(typed[1] ?? '') : [];
  const list = mentionListInBar();
  list.replaceChildren(...members.map(mentionEntry));
  list.style.display = members.length ? '' : 'none';
}

/** The arrows go round through the names and the text below them. */
function moveInMentions(event: KeyboardEvent): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const entries = mentionList?.checkVisibility() ? [...mentionList.querySelectorAll('button')] : [];
  if (!step || entries.length === 0) return;
  event.preventDefault();
  const stops: HTMLElement[] = [...entries, input];
  const at = stops.indexOf(document.activeElement as HTMLElement);
  stops.at((at + step) % stops.length)!.focus();
}

async function loadUser(): Promise<void> {
  try {
    ({ user } = await api('/auth/me'));
  } catch (error) {
    if (typeof reportBizError === 'function') reportBizError('群聊', '加载用户信息', error);
  }
}

/** Each poll starts one pause after the one before has ended; a quiet group is asked less often. */
async function pollMessages(): Promise<never> {
  let emptyPolls = 0;
  for (;;) {
    const hasNews = await loadMessages(true).catch(() => false);
    emptyPolls = hasNews ? 0 : emptyPolls + 1;
    const pause = emptyPolls > POLLS_UNTIL_QUIET ? QUIET_POLL_MS : POLL_MS;
    await new Promise(resolve => setTimeout(resolve, pause));
  }
}

async function start(): Promise<void> {
  await loadUser();
  await loadGroup();
  await loadMessages();
  setTimeout(focusAndClickInput, 300);
  await pollMessages();
}

input.addEventListener('input', growInput);
input.addEventListener('input', showMentions);
input.parentElement!.addEventListener('keydown', moveInMentions);
input.addEventListener('keydown', event => {
  // Enter also ends the choice of a character in an input method.
  if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
  event.preventDefault();
  sendMessage();
});
byId('sendBtn').addEventListener('click', () => sendMessage());
byId('exitBtn').addEventListener('click', () => exitGroup());
byId('disbandBtn').addEventListener('click', () => disbandGroup());
byId('homeLink').addEventListener('click', event => {
  const { vqrDesktop } = window as { vqrDesktop?: VqrDesktop };
  if (!vqrDesktop?.isDesktop) return;
  event.preventDefault();
  location.href = byId('homeLink').dataset['desktopHome'] ?? '/';
});

if (location.search.includes('desktop=1')) {
  byId('homeLink').style.display = 'none';
  byId('exitBtn').style.display = 'none';
  window.addEventListener('focus', focusAndClickInput);
}

start();
