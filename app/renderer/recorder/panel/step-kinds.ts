// How each kind of step is named and marked.

interface Kind {
  label: string;
  color: string;
  /** Stands where other kinds show what they look for on the screen. */
  symbol?: string;
}

const STEP_KINDS: Partial<Record<string, Kind>> = {
  click: { label: '单击', color: '#7cb7ff' },
  doubleclick: { label: '双击', color: '#5fd0ef' },
  rightclick: { label: '右键', color: '#9aa5ff' },
  type: { label: '输入文本', color: '#6fdc9a', symbol: '📝' },
  move: { label: '移动到', color: '#5ed9c4', symbol: '🖱' },
  key_combo: { label: '按键', color: '#ffc46b', symbol: '⌨' },
  wait: { label: '等待', color: '#c9b28f', symbol: '⏱' },
  get_text: { label: '获取文字', color: '#b5d96b' },
  wait_image: { label: '等图出现', color: '#e7a3f0' },
  ocr: { label: '文字识别', color: '#ff9f80' },
  image: { label: '图片识别', color: '#ff8fb1' },
  scroll: { label: '滚轮', color: '#e5d86e', symbol: '🔄' },
  wait_element: { label: '等待元素', color: '#c3a2ff' },
};

export const kindOf = (action: string): Kind =>
  STEP_KINDS[action] ?? { label: action, color: '#a8a4b5', symbol: '•' };

export const actLabel = (action: string): string => kindOf(action).label;
