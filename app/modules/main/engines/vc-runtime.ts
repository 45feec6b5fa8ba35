// Makes sure that the VC++ runtime is there before the workflow engine starts: without it its libraries don't load.
import { messageOf } from '../../../common/error-text';
import type { WriteLog } from '../../../common/logger';
import { relayLines, type Tell } from '../environment/install-progress';
import { startAndSend } from '../processes/py_bridge';
import { runChild } from '../processes/run-child';
import { hasSuitableGpu } from './graphics-card';
import { isInstalledNow } from './winget';

interface RuntimeCheck {
  found: boolean;
  version?: string;
  /** Why it counts as missing. */
  detail?: string;
}

export type RuntimeReply = { ok: true } | { ok: false; error: string; manual?: true };

const CHECK_MS = 15_000;
const SHOWN_ERROR = 500;

const PACKAGE = 'Microsoft.VCRedist.2015+.x64';
const INSTALL = ['install', '--id', PACKAGE, '--source', 'winget', '--silent', '--verbose-logs'];
const AGREE = ['--accept-package-agreements', '--accept-source-agreements'];

const check = () => startAndSend('check_vcredist', {}, CHECK_MS) as Promise<RuntimeCheck>;

/** Installs it where the engine is worth it. Never fails. */
export async function autoEnsureVcRedist(writeLog: WriteLog, tell: Tell): Promise<RuntimeReply> {
  const log = (message: string) => writeLog('信息', '环境部署', message);
  const confirm = (text: string, { version }: RuntimeCheck): RuntimeReply => {
    log(version ? `${text} v${version}` : text);
    return { ok: true };
  };
  try {
    const before = await check();
    if (before.found) return confirm('VC++ 运行库已就绪', before);
    const reason = before.detail || 'VC++ 运行库缺失';
    if (!(await hasSuitableGpu())) {
      log(`弱环境(无独显/低显存)，跳过自动安装改手动: ${reason}`);
      return {
        ok: false,
        manual: true,
        error:
          '本机未检测到可用的独立显卡（或无 NVIDIA 独显 / 显存偏低），ComfyUI 将极慢或无法使用。如需继续使用，请在「环境部署」面板手动安装「VC++ 2015-2022 运行库」卡片后再启动。',
      };
    }

    log(`检测到${reason}，自动安装 VC++ 2015-2022 运行库...`);
    tell(`[自动修复] 检测到 VC++ 运行库缺失/过旧，正在自动安装（winget install ${PACKAGE}）...`);
    const problem = await install(tell);
    if (problem) {
      return {
        ok: false,
        error: `VC++ 运行库自动安装失败（winget 退出码 ${problem}。请检查网络后重试，或手动在「环境部署」面板安装「VC++ 2015-2022 运行库」卡片。`,
      };
    }

    const after = await check();
    if (!after.found) {
      return {
        ok: false,
        error:
          'VC++ 运行库已自动安装，但版本校验仍不通过。请手动在「环境部署」面板重装「VC++ 2015-2022 运行库」卡片后重试。',
      };
    }
    tell('[DONE] VC++ 运行库自动安装完成');
    return confirm('VC++ 运行库已自动安装完成', after);
  } catch (error) {
    return {
      ok: false,
      error: `VC++ 运行库自动检测/安装异常: ${messageOf(error)}。可手动在「环境部署」面板安装「VC++ 2015-2022 运行库」卡片。`,
    };
  }
}

/** Answers the exit code and what was said, as the message goes on with them; nothing after a success. */
async function install(tell: Tell): Promise<string> {
  const relay = relayLines(tell);
  const run = await runChild('winget', [...INSTALL, ...AGREE], {
    onData: relay.onData,
  });
  relay.end();
  if (isInstalledNow(run)) return '';
  const { code, stderr, error } = run;
  return `${code ?? '无'}）：${error ? messageOf(error) : stderr.slice(-SHOWN_ERROR)}`;
}
