// The models that pages offer, read from the database of a cloud service that lies beside the program on a developer's
// machine. An installed program has none.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { getProgramRoot } from '../environment/npm-env';

/** What is used of the SQLite that Electron's Node.js brings along. */
interface Sqlite {
  DatabaseSync: new (
    file: string,
    options: { readOnly: boolean },
  ) => {
    prepare(query: string): { all(): Record<string, unknown>[] };
    close(): void;
  };
}

const COLUMNS = [
  'id',
  'name',
  'engine',
  'release_date',
  'min_vram',
  'download_size_mb',
  'description',
  'download_url',
  'sort_order',
  'ollama_tag',
  'model_type',
  'base_model',
  'companion_files',
  'architecture',
  'cpu_only',
];

const QUERY = `SELECT ${COLUMNS} FROM model_catalog WHERE status = 'active' ORDER BY sort_order, created_at DESC`;

export const catalogFile = () => join(getProgramRoot(), '..', 'server', 'platform.db');

/** Nothing where there is no database; fails for one that can't be read. */
export function readModelCatalog(file: string): Record<string, unknown>[] | undefined {
  if (!existsSync(file)) return undefined;
  const { DatabaseSync } = require('node:sqlite') as Sqlite;
  const database = new DatabaseSync(file, { readOnly: true });
  try {
    return database.prepare(QUERY).all();
  } finally {
    database.close();
  }
}
