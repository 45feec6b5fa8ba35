// Hosts, mirrors and other addresses that the program reaches: the one place to change them.

/** Used while no cloud address is configured: the cloud service on a developer's own machine. */
export const DEVELOPMENT_CLOUD_URL = 'http://localhost:3456';

/** What pages are told when the configuration names no cloud address. */
export const DEFAULT_CLOUD_URL = process.env['VQR_DEFAULT_CLOUD_URL'] || 'https://cloud.velquor.example';

/**
 * Where the service keeps the rules that all users share. They are asked for with the user's login, so there is no
 * address to fall back on.
 */
export const CLOUD_RULES_URL = process.env['VQR_CLOUD_RULES_URL'] || '';

/** The public package CDN from which the templates of render folders take their animation library. */
export const PACKAGE_CDN = 'https://cdn.jsdelivr.net';

/** Script libraries that the cloud page may load. */
export const SCRIPT_CDNS = [PACKAGE_CDN, 'https://esm.sh', 'https://cdnjs.cloudflare.com'] as const;

/** Mirror of the public model hub, named to the model when a download fails. */
export const MODEL_HUB_MIRROR = 'https://hf-mirror.com';

/** A page that always answers, offered as an example of a real address. */
export const SAMPLE_ADDRESS = 'https://example.com';

/** Mirror of the public Python package index. */
export const PYTHON_PACKAGE_INDEX = 'https://pypi.tuna.tsinghua.edu.cn/simple';
