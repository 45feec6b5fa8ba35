// What each folder of the development documents says about itself.
import { templateText } from './template-text';

const FOLDERS = ['01-变更日志', '02-项目参考', '03-架构设计', '04-方案设计', '05-接口对接'];

/** By folder. */
export const DIR_READMES = Object.fromEntries(
  FOLDERS.map(folder => [folder, templateText(`skeleton/${folder}/README.md`)]),
);
