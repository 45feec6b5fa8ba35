// The voices that the agent and the user can choose: eight ready-made ones, and those that were cloned on this machine.
import { existsSync, readFileSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { app } from 'electron';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { _cosyVenvBase } from '../environment/voice-engine';

export const SYSTEM_VOICES = [
  { id: 'zh-CN-XiaoxiaoNeural', label: '晓晓（女声·温柔）' },
  { id: 'zh-CN-XiaoyiNeural', label: '晓伊（女声·活泼）' },
  { id: 'zh-CN-YunxiNeural', label: '云希（男声·新闻）' },
  { id: 'zh-CN-YunjianNeural', label: '云健（男声·运动）' },
  { id: 'zh-CN-YunyangNeural', label: '云扬（男声·新闻）' },
  { id: 'zh-CN-YunxiaNeural', label: '云夏（男声·温暖）' },
  { id: 'zh-CN-liaoning-XiaobeiNeural', label: '晓北（女声·东北话）' },
  { id: 'zh-CN-shaanxi-XiaoniNeural', label: '晓妮（女声·陕西话）' },
];
export const DEFAULT_VOICE = 'zh-CN-XiaoxiaoNeural';

/** Where both kinds share a setting, a cloned voice's name follows this. */
export const CLONED = 'cosy:';

export const isSystemVoice = (voice: string) => SYSTEM_VOICES.some(({ id }) => id === voice);

/** Only such a name may become part of a path. */
export const isVoiceName = (name: unknown): name is string =>
  typeof name === 'string' && /^[A-Za-z0-9_\u4e00-\u9fa5-]{1,40}$/.test(name);

const voicesFolder = () => join(_cosyVenvBase(), 'voices');

/** A cloned voice is its reference recording. */
export const isClonedVoice = (name: string) =>
  isVoiceName(name) && existsSync(join(voicesFolder(), name, 'ref_16k.wav'));

export async function listClonedVoices(): Promise<{ name: string }[]> {
  try {
    const names = existsSync(voicesFolder()) ? await readdir(voicesFolder()) : [];
    return names
      .filter(isClonedVoice)
      .sort((one, other) => one.localeCompare(other))
      .map(name => ({ name }));
  } catch (error) {
    console.warn('[list_tts_voices] 读取克隆音色目录失败:', messageOf(error));
    return [];
  }
}

/** The voice that the user has set in the media panel, if any. */
export function panelVoice(): string {
  const { ttsVoice } =
    attempt(() => JSON.parse(readFileSync(join(app.getPath('userData'), 'ball-config.json'), 'utf8'))) ?? {};
  return typeof ttsVoice === 'string' ? ttsVoice : '';
}
