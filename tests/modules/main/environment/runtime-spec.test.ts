import { expect, it } from 'vitest';
import {
  listRuntimeTargets,
  RUNTIME_SPEC,
  totalApproxMB,
} from '../../../../app/modules/main/environment/runtime-spec';

it('names every download with its version, and lets nobody change the manifest', () => {
  const targets = listRuntimeTargets();
  expect(targets.map(({ key }) => key)).toEqual(['node', 'pnpm', 'python']);
  expect(targets[0]!.url).toMatch(/\/dist\/v24\.21\.0\/node-v24\.21\.0-win-x64\.zip$/);
  expect(totalApproxMB()).toBe(257);
  targets[0]!.requiredFiles.push('more');
  expect(RUNTIME_SPEC.node.requiredFiles).toEqual(['node.exe']);
});
