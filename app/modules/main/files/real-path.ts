// Where a path really leads, so that one file or folder has one name.
import { realpathSync } from 'node:fs';
import { resolve } from 'node:path';
import { attempt } from '../../../common/attempt';

/** Links resolved, and on Windows the names as the disk spells them; as it is written where nobody can tell. */
export const realPath = (path: string) => attempt(() => realpathSync.native(path)) ?? resolve(path);
