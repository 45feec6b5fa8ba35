// What a project's assertion folder says about itself.
import { templateText } from './template-text';

export const ASSERTIONS_README_TPL = templateText('project/assertions-readme.md');
