// Symbols in one calm style. They are named by the characters that stand for them, which each system draws differently.
import {
  ArrowDown,
  ArrowRight,
  ArrowUp,
  Bot,
  Check,
  ChevronDown,
  ChevronsDown,
  ChevronUp,
  Clock,
  createElement,
  Eye,
  Hand,
  Hourglass,
  type IconNode,
  Image,
  Keyboard,
  MapPin,
  MessagesSquare,
  Mouse,
  MousePointer2,
  Pause,
  Pencil,
  ScanText,
  TextCursorInput,
  Timer,
  Trash2,
  Type,
  X,
} from 'lucide';
import { create } from './elements';

/** A mouse with one of its buttons down. */
const MOUSE: IconNode = [
  ['rect', { x: 5, y: 2, width: 14, height: 20, rx: 7 }],
  ['path', { d: 'M5 10h14M12 2v8' }],
];
const LEFT: IconNode = [['path', { d: 'M12 2a7 7 0 0 0-7 7v1h7z', fill: 'currentColor' }]];
const RIGHT: IconNode = [['path', { d: 'M12 2a7 7 0 0 1 7 7v1h-7z', fill: 'currentColor' }]];
const TWICE: IconNode = [['path', { d: 'M1.5 4v5M22.5 4v5' }]];

const DRAWINGS: Record<string, IconNode> = {
  '📍': MapPin,
  '🖼️': Image,
  '⏱️': Timer,
  '⏱': Clock,
  '⏳': Hourglass,
  '🖱️': [...MOUSE, ...LEFT],
  '🖱️🖱️': [...MOUSE, ...LEFT, ...TWICE],
  '🔘': [...MOUSE, ...RIGHT],
  '🖱': MousePointer2,
  '✋': Hand,
  '🔄': Mouse,
  '🔍': ScanText,
  '⏸️': Pause,
  '➡️': ArrowRight,
  '👀': Eye,
  '🤖': Bot,
  '⬆️': ArrowUp,
  '⬇️': ArrowDown,
  '✔️': Check,
  '🔤': Type,
  '📝': TextCursorInput,
  '⌨': Keyboard,
  '✎': Pencil,
  '💬': MessagesSquare,
  '⏬': ChevronsDown,
  '✓': Check,
  '✕': X,
  '🗑': Trash2,
  '🔼': ChevronUp,
  '🔽': ChevronDown,
};

/** A symbol without a drawing is shown as it is. */
export function icon(symbol: string): Element {
  const drawing = DRAWINGS[symbol];
  if (!drawing) return create('span', { className: 'icon', textContent: symbol });
  return createElement(drawing, { class: 'icon', 'aria-hidden': 'true' });
}
