// Hosts, mirrors and other addresses that the program reaches: the one place to change them.
import components from '../scripts/components.json';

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

/** Search engines whose result pages the agent reads. */
export const SEARCH_SITES = {
  baidu: 'https://www.baidu.com',
  bing_cn: 'https://cn.bing.com',
  bing: 'https://www.bing.com',
};

/** A page that always answers, offered as an example of a real address. */
export const SAMPLE_ADDRESS = 'https://example.com';

/** Mirrors of the public Python package index: each refuses pip at times. */
export const PYTHON_PACKAGE_INDEX = 'https://pypi.tuna.tsinghua.edu.cn/simple';
export const PYTHON_SECOND_INDEX = 'https://mirrors.aliyun.com/pypi/simple';

/** The product's own storage of what a machine needs. */
const FILE_STORAGE = process.env['VQR_FILE_STORAGE'] || 'https://files.velquor.example';

/** There: the portable runtimes. */
export const COS_BASE = `${FILE_STORAGE}/deps/`;

/** There: the browser that renders motion pictures. */
export const HF_COS = `${FILE_STORAGE}/browser/chrome-headless-shell-${components.browser.build}.zip`;

export const GITHUB = 'https://github.com';

/** Fetches what GitHub holds: the whole address there follows this one. */
export const GITHUB_ACCELERATOR = 'https://gh-proxy.com';
/** Others of the kind, in the order in which they are tried. */
export const GITHUB_ACCELERATORS = [GITHUB_ACCELERATOR, 'https://ghfast.top', 'https://ghproxy.net'];

/** Mirror of the public npm registry, the downloads beside it, and what users know it as. */
export const NPM_MIRROR = 'https://registry.npmmirror.com';
export const NPM_MIRROR_DOWNLOADS = 'https://npmmirror.com/mirrors';
export const NPM_MIRROR_NAME = 'npmmirror';

export const NPM_REGISTRY = 'https://registry.npmjs.com';

export const NODE_SITE = 'https://nodejs.org';
export const SEVEN_ZIP_SITE = 'https://www.7-zip.org';
export const FFMPEG_BUILDS = 'https://www.gyan.dev';
/** The name of those builds in the system's package manager. */
export const FFMPEG_PACKAGE = 'Gyan.FFmpeg';
export const MICROSOFT_LINKS = 'https://aka.ms';
export const OLLAMA_SITE = 'https://ollama.com';
export const MODEL_HUB = 'https://huggingface.co';

/** Wheels of PyTorch, and their mirror. */
export const PYTORCH_INDEX = 'https://download.pytorch.org/whl';
export const PYTORCH_MIRROR = 'https://mirror.nju.edu.cn/pytorch/whl';

/** The source of the voice-cloning engine, and the only commit of it that is installed, whichever relay it comes from. */
export const COSYVOICE_SOURCE = `${GITHUB}/FunAudioLLM/CosyVoice`;
export const COSYVOICE_COMMIT =
  process.env['VQR_COSYVOICE_COMMIT'] || 'ace7c47f41bbd303aa6bf1ea80e6f9fbd595cd40';

/** Extensions of the workflow engine that the page's video workflows need. */
export const COMFYUI_NODE_PACKS = {
  'ComfyUI-GGUF': `${GITHUB}/city96/ComfyUI-GGUF`,
  'ComfyUI-WanVideoWrapper': `${GITHUB}/kijai/ComfyUI-WanVideoWrapper`,
  'ComfyUI-VideoHelperSuite': `${GITHUB}/Kosinkadink/ComfyUI-VideoHelperSuite`,
};

/** The releases that are installed, and the files as their makers name them. */
export const COMFYUI_RELEASE = 'v0.32.0';
export const OLLAMA_RELEASE = 'v0.31.2';
export const PYTHON_FILE = 'cpython-3.12.7+20241016-x86_64-pc-windows-msvc-install_only.tar.gz';
export const NODE_RELEASE = 'v24.15.0';
export const NODE_FOLDER = `node-${NODE_RELEASE}-win-x64`;
export const GIT_FILE = 'MinGit-2.55.0.2-64-bit.zip';
export const FFMPEG_FILE = 'ffmpeg-n8.1-latest-win64-gpl-8.1.zip';
export const FFMPEG_RELEASE = `${GITHUB}/BtbN/FFmpeg-Builds/releases/download/latest`;

/**
 * SHA-256 of downloads by the end of their address, as the makers publish them: to be compared with their lists before
 * a release. What changes under the same address has none.
 */
export const CHECKSUMS: Record<string, string> = {
  [PYTHON_FILE]: 'f05531bff16fa77b53be0776587b97b466070e768e6d5920894de988bdcd547a',
  [`${NODE_FOLDER}.zip`]: 'cc5149eabd53779ce1e7bdc5401643622d0c7e6800ade18928a767e940bb0e62',
  [GIT_FILE]: 'e3ea2944cea4b3fabcd69c7c1669ef69b1b66c05ac7806d81224d0abad2dec31',
  [`${COMFYUI_RELEASE}/ComfyUI_windows_portable_nvidia.7z`]:
    '642ba5e91c5f6310b11797acf79484d2248df5e09c6bb27696a25c99e68bdb72',
  [`${OLLAMA_RELEASE}/OllamaSetup.exe`]: 'ed261e7da6152c6895e8e472d1e65cb744a578d0d183547cc8b4854654aeb46a',
};

/** By the end of their address, too: what its maker builds anew under the same one, and the maker's list of checksums. */
export const CHECKSUM_LISTS: Record<string, string> = {
  [`latest/${FFMPEG_FILE}`]: `${FFMPEG_RELEASE}/checksums.sha256`,
};
