// Installs that are running, by the card of the environment panel that shows them, and how they are cancelled.
import type { ChildProcess } from 'node:child_process';
import { killTree } from '../processes/kill-tree';

/** A running install. A cancellation marks and stops it; the install itself notices and ends. */
export interface InstallSlot {
  child?: ChildProcess | null;
  /** To be deleted after a cancellation. */
  tempFiles: string[];
  canceled: boolean;
  /** Names its download. */
  downloadKey?: string;
}

export type InstallLedger = Map<string, InstallSlot>;

/** What the panel's own requests install: packages, and the voice engine. */
export const _installProcesses: InstallLedger = new Map();

/** Lists an install while it runs. A later one of the same card takes its place and is left alone by its end. */
export async function listed<Result>(
  ledger: InstallLedger,
  cardId: string,
  install: (slot: InstallSlot) => Promise<Result>,
): Promise<Result> {
  const slot: InstallSlot = { child: null, tempFiles: [], canceled: false };
  ledger.set(cardId, slot);
  try {
    return await install(slot);
  } finally {
    if (ledger.get(cardId) === slot) ledger.delete(cardId);
  }
}

/** Gives a cancellation the child to end. One that starts after the cancellation is ended at once. */
export const holdChild = (slot: InstallSlot) => (child: ChildProcess) => {
  slot.child = child;
  if (slot.canceled) killTree(child);
};
