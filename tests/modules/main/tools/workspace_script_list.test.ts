import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { setScriptsDir } from '../../../../app/modules/main/data/rpa-paths';
import tool from '../../../../app/modules/main/tools/workspace_script_list';

it('shows what each script does, and under which name it replays', async () => {
  const root = mkdtempSync(join(tmpdir(), 'scripts-'));
  setScriptsDir(root);
  expect(await tool.run({})).toMatchObject({
    outcome: 'ok_inferred',
    scripts: [],
    hint: expect.stringMatching(/^【没有已录制脚本】/),
  });

  mkdirSync(join(root, '朋友圈'));
  const steps = [
    { action: 'type', text: '你好', label: '招呼' },
    null,
    { action: 'key_combo', combo: 'enter' },
  ];
  writeFileSync(
    join(root, '朋友圈', '点赞.json'),
    JSON.stringify({ steps, description: '点赞', targetApp: '微信' }),
  );
  writeFileSync(join(root, 'a.json'), JSON.stringify({ name: '日报', steps: [] }));
  expect(await tool.run({})).toMatchObject({
    hint: expect.stringMatching(/^【已列出】共 2 个/),
    scripts: [
      {
        name: '日报',
        filename: 'a.json',
        folder: '',
        description: '',
        targetApp: '',
        steps: 0,
        stepsPreview: [],
      },
      {
        name: '点赞',
        filename: '朋友圈/点赞.json',
        folder: '朋友圈',
        description: '点赞',
        targetApp: '微信',
        steps: 3,
        stepsPreview: [
          { label: '招呼', action: 'type', text: '你好', combo: '' },
          { text: '', combo: '' },
          { action: 'key_combo', text: '', combo: 'enter' },
        ],
      },
    ],
  });
});
