// Cloned voices, and the media and files that conversations keep.
import { webUtils } from 'electron';
import { type MemberTable, orDefault } from '../relay';

/** Pages know a dropped file, but not where it lies. */
const pathOf = (source: unknown) => (source instanceof File ? webUtils.getPathForFile(source) : source);

export const mediaMembers = {
  // Voice cloning
  installCosyVoice: { request: 'install-cosyvoice', args: 1 },
  uninstallCosyVoice: { request: 'uninstall-cosyvoice', args: 1 },
  checkCosyVoice: { request: 'check-cosyvoice' },
  verifyCosyVoice: { request: 'verify-cosyvoice' },
  fixCosyPython: { request: 'fix-cosy-python', args: 1 },
  listCosyVoices: { request: 'list-cosy-voices' },
  generateCosyVoice: {
    request: 'generate-cosy-voice',
    args: (name, srcAudioPath, promptText) => [{ name, srcAudioPath, promptText }],
  },
  deleteCosyVoice: { request: 'delete-cosy-voice', args: 1 },
  previewCosyVoice: { request: 'preview-cosy-voice', args: 1 },
  selectAudioFile: { request: 'select-audio-file' },
  // Sandbox, media and clues
  getInstallDir: { request: 'app:get-install-dir' },
  getDefaultOutDir: { request: 'get-default-out-dir' },
  listSandboxFiles: { request: 'sandbox-list-files' },
  openSandboxRoot: { request: 'sandbox-open-root' },
  revealPath: { request: 'reveal-path', args: 1 },
  loadConvSandbox: { request: 'sandbox-conv-load' },
  saveConvSandbox: { request: 'sandbox-conv-save', args: 2 },
  loadUiPref: { request: 'ui-pref-load' },
  saveUiPref: { request: 'ui-pref-save', args: 2 },
  setVideoOutBase: { request: 'video-set-out-base', args: 1 },
  getVideoOutDir: { request: 'video-get-out-dir' },
  openVideoOutDir: { request: 'video-open-out-dir' },
  getVideoThumb: { request: 'sandbox-video-thumb', args: path => [orDefault(path, '')] },
  extractVideoLastFrame: { request: 'video-extract-last-frame', args: path => [orDefault(path, '')] },
  deleteSandboxFile: { request: 'sandbox-delete-file', args: filePath => [orDefault(filePath, '')] },
  saveRemoteMedia: {
    request: 'save-remote-media',
    args: (url, hintName, sandboxPath) => [url, orDefault(hintName, ''), orDefault(sandboxPath, '')],
  },
  saveBase64Media: {
    request: 'save-base64-media',
    args: (dataUrl, sandboxPath) => [dataUrl, orDefault(sandboxPath, '')],
  },
  moveComfyOutput: { request: 'move-comfy-output', args: opts => [orDefault(opts, {})] },
  saveSandboxImport: { request: 'sandbox-save-import', args: source => [pathOf(source)] },
  readLocalFileAsDataUrl: { request: 'local-file-read-data-url', args: fp => [orDefault(fp, '')] },
  getAttachment: { request: 'get-attachment', args: 1 },
  pickZodurSaveDir: { request: 'zodur-pick-save-dir' },
  openZodurSaveDir: { request: 'zodur-open-save-dir', args: 1 },
  getWechatClueDir: { request: 'wechat-clue-get-dir' },
  setWechatClueDir: { request: 'wechat-clue-set-dir', args: 1 },
  pickWechatClueDir: { request: 'wechat-clue-pick-dir' },
  listWechatClues: { request: 'wechat-clue-list' },
  clearWechatClues: { request: 'wechat-clue-clear' },
  onVideoOpProgress: { subscribe: 'video-op-progress' },
} satisfies MemberTable;
