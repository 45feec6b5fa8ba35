// Request channels: local conversations.
import {
  appendEvents,
  createSession,
  deleteSession,
  listSessions,
  loadSession,
  migrateProgress,
  migrateSession,
  patchSession,
  purgeTrash,
  rebuildIndex,
  sessionUsage,
} from '../data/session-store';
import { answerData } from './answer-data';
import type { HandlerDeps } from './deps';

export function register({ channels }: HandlerDeps): void {
  channels.handle('vqr-session-list', () => answerData(listSessions));
  channels.handle('vqr-session-load', (_event, id) => answerData(() => loadSession(id)));
  channels.handle('vqr-session-create', (_event, id, meta) => answerData(() => createSession(id, meta)));
  channels.handle('vqr-session-append', (_event, id, events) => answerData(() => appendEvents(id, events)));
  channels.handle('vqr-session-delete', (_event, id) => answerData(() => deleteSession(id)));
  channels.handle('vqr-session-usage', () => answerData(sessionUsage));
  channels.handle('vqr-session-rebuild', () => answerData(rebuildIndex));
  channels.handle('vqr-session-purge-trash', () => answerData(purgeTrash));
  channels.handle('vqr-session-patch', (_event, id, patch) => answerData(() => patchSession(id, patch)));
  channels.handle('vqr-session-migrate-one', (_event, id, detail) =>
    answerData(() => migrateSession(id, detail)),
  );
  channels.handle('vqr-session-migrate-progress', () => answerData(migrateProgress));
}
