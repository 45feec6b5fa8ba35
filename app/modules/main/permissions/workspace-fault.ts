// Tells when a conversation's folder was renamed or moved away: made anew, it would part the work in two.
import { isFolder } from '../files/file-kind';

/** The empty text while the folder is there, or where there is none to look for. */
export const workspaceFault = (folder = ''): string =>
  !folder || isFolder(folder)
    ? ''
    : `工作区「${folder}」不在了，可能被改名、移走，或所在的盘没有连上。什么都没有改动——先问用户它现在在哪里，请用户重新选择目录。`;
