// Where the cloud page comes from.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../modules/main/error-text';
import { programDir } from '../program';
import { DEVELOPMENT_CLOUD_URL } from '../settings';

/** The configured address; without a usable one, the cloud service on the developer's own machine. */
export function readCloudUrl(): string {
  try {
    const { cloudUrl } = JSON.parse(readFileSync(join(programDir, 'config.json'), 'utf8'));
    if (typeof cloudUrl === 'string' && cloudUrl) return cloudUrl;
  } catch (error) {
    console.warn('[Config] 读取 config.json 失败，使用默认配置', messageOf(error));
  }
  return DEVELOPMENT_CLOUD_URL;
}
