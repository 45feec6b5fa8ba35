// The tool that lists the recorded scripts, with what each of them does.
import type { ListedScript } from '../../../channels/recorder';
import { messageOf } from '../../../common/error-text';
import type { ScriptStep } from '../../../common/recorded-script';
import { listScriptsTree, readScript } from '../data/rpa-script-store';
import { defineTool } from './tool-sdk';

export default defineTool({
  name: 'workspace_script_list',
  description: 'List saved replay scripts with name, description and step preview.',
  risk: 'safe',
  timeoutMs: 30_000,
  concurrencySafe: true,
  parameters: { type: 'object', properties: {} },
  run: () => {
    try {
      return list();
    } catch (error) {
      const reason = messageOf(error);
      return failed(reason, `读脚本列表时异常：${reason}。建议改用手动操作（workspace_click/type/key）。`);
    }
  },
});

const failed = (error: string, hint: string) => ({ scripts: [], error, hint });

function list() {
  const listing = listScriptsTree();
  if (!listing.success) {
    const reason = listing.error || '未知原因';
    const advice = '若要用已录制的脚本，先确认用户录过；否则用 workspace_record 新录一个。';
    return failed(listing.error, `脚本列表读不出来（${reason}）。${advice}`);
  }
  const scripts = listing.scripts.flatMap(describe);
  const hint = scripts.length
    ? `【已列出】共 ${scripts.length} 个已录制脚本，filename 是**真实文件名**（workspace_replay 时用它，别自己拼）。每个脚本都有 stepsPreview 能看到大致步骤。`
    : '【没有已录制脚本】用户还没录过任何脚本。要用脚本得先 workspace_record 录一个。';
  return { scripts, hint };
}

/** Nothing when the script has gone since it was listed. */
function describe({ name: filename, label, folder, description, steps }: ListedScript) {
  const script = readScript(filename);
  if (!script) return [];
  return {
    name: script.name || label,
    filename,
    folder,
    description,
    targetApp: script.targetApp || '',
    steps,
    stepsPreview: (script.steps ?? []).map(step => preview(step ?? {})),
  };
}

const preview = ({ id, label, action, text, combo }: Partial<ScriptStep>) => ({
  ...(id !== undefined && { id }),
  ...(label !== undefined && { label }),
  action,
  text: text || '',
  combo: combo || '',
});
