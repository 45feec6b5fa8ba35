// `vqrDesktop`: the object through which the pages of the main window and of floating task windows reach the desktop.

import type { Members } from '../relay';
import { machineMembers } from './machine';
import { programmingMembers } from './programming';
import { shellMembers } from './shell';

export const desktopMembers = { ...shellMembers, ...programmingMembers, ...machineMembers };

export type VqrDesktop = Members<typeof desktopMembers>;
