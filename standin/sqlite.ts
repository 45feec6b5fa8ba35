// The SQLite that newer versions of Node.js bring along, Electron's among them: as much of it as the program uses.
const { Database } = require('node-sqlite3-wasm');

export class DatabaseSync {
  readonly #database;

  constructor(file: string, { readOnly = false } = {}) {
    this.#database = new Database(file, { readOnly });
  }

  prepare = (query: string) => ({ all: () => this.#database.all(query) });
  close = () => this.#database.close();
}
