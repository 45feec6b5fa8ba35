// The runtimes that an installer can carry along, so that a fresh machine needs no download for them. The program never
// reads this: it is for packaging, and apart from what a start installs by itself.
import { GITHUB, NODE_SITE } from '../../../settings';

export interface RuntimeRow {
  version: string;
  /** `{v}` stands for the version. */
  url: string;
  /** The archive's top folder, which is left out when it is unpacked; none for a single file. */
  innerDir: string | null;
  /** The name under which a single file is kept. */
  renameTo?: string;
  /** In the runtime's own folder: with these it is ready. */
  requiredFiles: string[];
  approxMB: number;
}

const KEYS = ['node', 'pnpm', 'python'] as const;

export const RUNTIME_SPEC = {
  platform: 'win32',
  arch: 'x64',
  node: {
    version: '24.21.0',
    url: `${NODE_SITE}/dist/v{v}/node-v{v}-win-x64.zip`,
    innerDir: 'node-v{v}-win-x64',
    requiredFiles: ['node.exe'],
    approxMB: 89,
  },
  pnpm: {
    version: '11.28.5',
    url: `${GITHUB}/pnpm/pnpm/releases/download/v{v}/pnpm-win-x64.exe`,
    innerDir: null,
    renameTo: 'pnpm.exe',
    requiredFiles: ['pnpm.exe'],
    approxMB: 22,
  },
  python: {
    version: '3.12.14',
    url: `${GITHUB}/astral-sh/python-build-standalone/releases/download/20250115/cpython-{v}+20250115-x86_64-pc-windows-msvc-install_only.tar.gz`,
    innerDir: 'python',
    requiredFiles: ['python.exe'],
    approxMB: 146,
  },
  pythonPackages: {
    numpy: '2.3.5',
    pandas: '3.0.1',
    'python-dateutil': '2.9.0.post0',
    six: '1.17.0',
    tzdata: '2025.2',
    'python-docx': '1.2.0',
    'python-pptx': '1.0.2',
    openpyxl: '3.1.5',
    Pillow: '12.3.0',
    lxml: '6.1.3',
    XlsxWriter: '3.2.9',
    typing_extensions: '4.16.0',
    et_xmlfile: '2.0.0',
  },
} satisfies Record<(typeof KEYS)[number], RuntimeRow> & Record<string, unknown>;

export const fillVersion = (tpl = '', v = '') => tpl.replaceAll('{v}', v);

export const listRuntimeTargets = () =>
  KEYS.map(key => {
    const { version, url, requiredFiles, approxMB } = RUNTIME_SPEC[key];
    return { key, version, url: fillVersion(url, version), requiredFiles: [...requiredFiles], approxMB };
  });

export const totalApproxMB = () => listRuntimeTargets().reduce((total, { approxMB }) => total + approxMB, 0);
