import { expect, it, vi } from 'vitest';
import { repairEnvironment } from '../../app/start-up/environment';

it('keeps the modules of the PowerShell that started the program from the one that it starts', () => {
  vi.stubEnv('PSModulePath', 'C:\\Program Files\\PowerShell\\7\\Modules');
  repairEnvironment();
  expect(process.env['PSModulePath']).toBeUndefined();
});
