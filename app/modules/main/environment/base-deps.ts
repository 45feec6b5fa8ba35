// The runtimes that the tools stand on: where each comes from, how it is installed, and what shows that it is there.
import {
  COS_BASE,
  FFMPEG_BUILDS,
  FFMPEG_FILE,
  FFMPEG_RELEASE,
  GIT_FILE,
  GITHUB,
  GITHUB_ACCELERATOR,
  MICROSOFT_LINKS,
  NODE_FOLDER,
  NODE_RELEASE,
  NODE_SITE,
  NPM_MIRROR,
  NPM_MIRROR_DOWNLOADS,
  PYTHON_FILE,
  SEVEN_ZIP_SITE,
} from '../../../settings';
import type { PortableProgram } from './install-methods';

export interface BaseDep {
  id: string;
  name: string;
  /** Below the deps folder: the program whose presence shows a portable copy. */
  probe?: readonly string[];
  /** Makes the program tell its version; without one it answers to its name alone. */
  versionSwitch?: string;
  /** Package groups that lie in its folder and go with it. */
  holds?: readonly string[];
  /** The share of the splash's bar that its install moves. */
  range: readonly [low: number, high: number];
  kind: 'zip' | 'exe';
  urls: readonly string[];
  /** Judges a download for which no checksum is published. */
  isSound(file: string): Promise<boolean>;
  install(file: string, depsDir: string, dep: BaseDep): Promise<boolean | { ok: boolean; why: string }>;
}

const accelerated = (address: string) => [`${GITHUB_ACCELERATOR}/${address}`, address];

/** Loaded by the first install: most starts find everything in place. */
const methods = () => require('./install-methods') as typeof import('./install-methods');

/** For runtimes whose installs tell only whether they worked; the reason is in the log. */
const portable =
  (program: PortableProgram): BaseDep['install'] =>
  async (archive, depsDir, { versionSwitch }) => {
    const problem = await methods().installPortable(archive, depsDir, { ...program, versionSwitch });
    if (problem) console.warn(`[deps-selfheal] ${program.name}: ${problem}`);
    return !problem;
  };

const isWholeArchive = (file: string) => methods().isWholeArchive(file);

/** In the order in which they are reported and installed. */
export const BASE_DEPS: readonly BaseDep[] = [
  {
    id: 'python',
    name: 'Python 3.12',
    range: [20, 35],
    probe: ['python', 'python.exe'],
    versionSwitch: '--version',
    holds: ['rapidocr', 'officedoc', 'video_pip'],
    kind: 'zip',
    urls: [
      `${COS_BASE}pbs-python-3.12.7.zip`,
      `${NPM_MIRROR}/-/binary/python-build-standalone/20241016/${PYTHON_FILE}`,
      ...accelerated(`${GITHUB}/astral-sh/python-build-standalone/releases/download/20241016/${PYTHON_FILE}`),
    ],
    isSound: isWholeArchive,
    async install(archive, depsDir, { versionSwitch }) {
      const why = await methods().installPortable(archive, depsDir, {
        name: 'Python',
        target: 'python',
        top: 'python',
        program: ['python.exe'],
        versionSwitch,
        replaces: true,
      });
      return { ok: !why, why };
    },
  },
  {
    id: 'node',
    name: 'Node.js 24 (npm)',
    range: [35, 50],
    probe: ['node', 'node.exe'],
    versionSwitch: '--version',
    holds: ['hyperframes'],
    kind: 'zip',
    urls: [
      `${COS_BASE}${NODE_FOLDER}.zip`,
      `${NPM_MIRROR_DOWNLOADS}/node/${NODE_RELEASE}/${NODE_FOLDER}.zip`,
      `${NODE_SITE}/dist/${NODE_RELEASE}/${NODE_FOLDER}.zip`,
    ],
    isSound: isWholeArchive,
    install: portable({
      name: 'Node.js',
      target: 'node',
      top: NODE_FOLDER,
      program: ['node.exe'],
    }),
  },
  {
    id: 'ffmpeg',
    name: 'FFmpeg',
    range: [50, 65],
    probe: ['ffmpeg', 'ffmpeg.exe'],
    versionSwitch: '-version',
    kind: 'zip',
    urls: [
      `${COS_BASE}${FFMPEG_FILE}`,
      ...accelerated(`${FFMPEG_RELEASE}/${FFMPEG_FILE}`),
      `${FFMPEG_BUILDS}/ffmpeg/builds/ffmpeg-release-essentials.zip`,
    ],
    isSound: isWholeArchive,
    install: portable({
      name: 'FFmpeg',
      target: 'ffmpeg',
      inner: 'bin',
      program: ['ffmpeg.exe'],
    }),
  },
  {
    id: 'git',
    name: 'Git (MinGit)',
    range: [65, 78],
    probe: ['git', 'cmd', 'git.exe'],
    versionSwitch: '--version',
    kind: 'zip',
    urls: [
      `${COS_BASE}${GIT_FILE}`,
      `${GITHUB}/git-for-windows/git/releases/download/v2.55.0.windows.2/${GIT_FILE}`,
    ],
    isSound: isWholeArchive,
    install: portable({
      name: 'Git',
      target: 'git',
      program: ['cmd', 'git.exe'],
    }),
  },
  {
    id: '7z',
    name: '7-Zip (7zr)',
    range: [78, 86],
    probe: ['7z', '7zr.exe'],
    kind: 'exe',
    urls: [`${COS_BASE}7zr.exe`, `${SEVEN_ZIP_SITE}/a/7zr.exe`],
    isSound: file => methods().isRunnable(file),
    install: (file, depsDir) => methods().installSevenZip(file, depsDir),
  },
  {
    id: 'vcredist',
    name: 'VC++ 运行库',
    range: [86, 95],
    kind: 'exe',
    urls: [`${COS_BASE}vc_redist.x64.exe`, `${MICROSOFT_LINKS}/vs/17/release/vc_redist.x64.exe`],
    isSound: file => methods().isSignedBy(/, O=Microsoft Corporation, /, file),
    install: file => methods().runElevated(file),
  },
];
