// Where the cloud page comes from.
import { configuredCloudUrl } from '../modules/main/cloud-config';
import { messageOf } from '../modules/main/error-text';
import { DEVELOPMENT_CLOUD_URL } from '../settings';

/** The configured address; without a usable one, the cloud service on the developer's own machine. */
export function readCloudUrl(): string {
  try {
    return configuredCloudUrl() ?? DEVELOPMENT_CLOUD_URL;
  } catch (error) {
    console.warn('[Config] 读取 config.json 失败，使用默认配置', messageOf(error));
    return DEVELOPMENT_CLOUD_URL;
  }
}
