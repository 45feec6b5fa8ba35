// Finds the files that the model names as it saw them listed: in the workspace, or in the conversation's own folder.
import { existsSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { isRecord } from '../../../common/is-record';
import { getSandboxScopeDir, getVideoOutDir } from '../data/rpa-paths';

const NAMES_FILES = ['path', 'videoPath', 'clips', 'images', 'watermarkImage', 'audioPath'];

/** The parameters of a media tool with whole paths. What isn't there stays as it is, for the tool to report. */
export function placedMedia<Params extends object>(params: Params, workspaceDir?: string): Params {
  const placed = Object.entries(params).map(([name, value]) => [
    name,
    NAMES_FILES.includes(name) ? placeOf(value, workspaceDir) : value,
  ]);
  return Object.fromEntries(placed);
}

function placeOf(value: unknown, workspaceDir?: string): unknown {
  if (Array.isArray(value)) return value.map(item => placeOf(item, workspaceDir));
  if (isRecord(value)) return { ...value, path: placeOf(value['path'], workspaceDir) };
  if (typeof value !== 'string' || !value || isAbsolute(value)) return value;
  const folders = [workspaceDir, getSandboxScopeDir() || getVideoOutDir()];
  return (
    folders.map(folder => folder && join(folder, value)).find(place => place && existsSync(place)) ?? value
  );
}
