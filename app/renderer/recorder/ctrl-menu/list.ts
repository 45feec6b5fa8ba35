// A list of entries, one of them highlighted.
import { actionLevel, type Level, nextLevels } from './items';
import { createItem, finish, type KeyListener, show, tell } from './menu';

const STEPS: Partial<Record<string, number>> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 };

let level: Level;
let elements: HTMLElement[];
let highlighted: number;

function highlight(index: number): void {
  highlighted = (index + elements.length) % elements.length;
  for (const [each, element] of elements.entries()) element.classList.toggle('active', each === highlighted);
}

export function showLevel(next: Level): void {
  level = next;
  elements = level.items.map(([, symbol, text], index) => {
    const element = createItem(symbol, text, () => choose(index));
    // The pointer may rest where the menu opens: only a movement counts.
    element.addEventListener('mousemove', ({ movementX, movementY }) => {
      if (movementX || movementY) highlight(index);
    });
    return element;
  });
  show(level.hint, ...elements);
  highlight(0);
}

function choose(index: number): void {
  const [action] = level.items[index]!;
  const next = nextLevels.get(level)?.[action];
  if (!next) return void finish(level.channel, action);
  // The recorder prepares for the action meanwhile.
  if (next === actionLevel) void tell(level.channel, action);
  showLevel(next);
}

export const pressInList: KeyListener = key => {
  const step = STEPS[key];
  if (step) highlight(highlighted + step);
  else if (key === 'Enter') choose(highlighted);
  else if (key === 'Escape') leave();
};

function leave(): void {
  if (level.cancel) void finish(level.channel, level.cancel);
  else window.close();
}
