// `vqrDesktop`: the object through which the pages of the main window and of floating task windows reach the desktop.
import { BRIDGE_VERSION } from './cloud';
import { agentsMembers } from './members/agents';
import { assistantMembers } from './members/assistant';
import { brainMembers } from './members/brain';
import { dataMembers } from './members/data';
import { enginesMembers } from './members/engines';
import { environmentMembers } from './members/environment';
import { mediaMembers } from './members/media';
import { ownWindowsMembers } from './members/own-windows';
import { recorderMembers } from './members/recorder';
import { relaysMembers } from './members/relays';
import { toolHubMembers } from './members/tool-hub';
import { updatesMembers } from './members/updates';
import type { Members, MemberTable } from './relay';

const constants = {
  isDesktop: { value: true },
  version: { value: BRIDGE_VERSION },
  isDevMode: { make: () => process.env['VQR_DEV'] === '1' },
} satisfies MemberTable;

export const desktopMembers = {
  ...constants,
  ...agentsMembers,
  ...assistantMembers,
  ...brainMembers,
  ...dataMembers,
  ...enginesMembers,
  ...environmentMembers,
  ...mediaMembers,
  ...ownWindowsMembers,
  ...recorderMembers,
  ...relaysMembers,
  ...toolHubMembers,
  ...updatesMembers,
};

export type VqrDesktop = Members<typeof desktopMembers>;
