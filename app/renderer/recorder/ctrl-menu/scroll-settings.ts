// Which way and how far to scroll, and in the wait chain how often.
import { create } from '../elements';
import { createItem, finish, type KeyListener, show } from './menu';

/**
 * Builds the form for the scroll direction and the amount, with a number of tries if the caller
 * wants it, and returns the listener that operates it. Two indexes hold its state: zone says which
 * part the arrow keys act on, direction which way is chosen. Up and down go through enter, left
 * and right through turn, and confirm gathers everything into one answer for finish.
 */
const HINT = '↑/↓ 换区 · ←/→ 调值/换方向 · 数字直接敲 · Enter/Ctrl 确定 · Esc 取消';
/**
 * Applies to both number fields. Typing can go beyond a field's max attribute, so read and change
 * enforce the limit as well.
 */
const MOST = 50;

const DIRECTIONS = [
  { dir: 'up', symbol: '⬆️', text: '向上滚动' },
  { dir: 'down', symbol: '⬇️', text: '向下滚动' },
] as const;

function createField(id: string, name: string, value: number, title = '') {
  const field = create('input', { id, type: 'number', min: '1', max: `${MOST}`, value: `${value}`, title });
  return { field, line: create('label', { className: 'number', title }, name, field) };
}

function read(field: HTMLInputElement, fallback: number): number {
  const value = Number.parseInt(field.value, 10);
  // NaN fails the comparison, so an empty field gives the fallback, as do 0 and negative numbers;
  // 80 becomes 50.
  return value >= 1 ? Math.min(value, MOST) : fallback;
}

function change(field: HTMLInputElement, by: number): void {
  const value = Number.parseInt(field.value, 10);
  // An empty field counts as 1: a step up gives 2, a step down stays at 1.
  field.value = String(Math.min(MOST, Math.max(1, (Number.isNaN(value) ? 1 : value) + by)));
  field.select();
}

export function showScrollSettings(withTries: boolean): KeyListener {
  const amount = createField('amt', '步数', 1);
  const tries = createField('wtimes', '次数', 20, '最多试几次还没等到就放弃');
  const numbers = withTries ? [amount, tries] : [amount];
  const directions = DIRECTIONS.map(({ symbol, text }, index) =>
    createItem(symbol, text, () => chooseDirection(index)),
  );
  const ok = createItem('✔️', '确定', confirm);
  ok.classList.add('ok');

  // An index into DIRECTIONS, so 1 scrolls down unless changed.
  let direction = 1;
  /** The directions, each number and the confirmation, from the top down. */
  const zones = ['direction', ...numbers.map(({ field }) => field), 'ok'] as const;
  // Starts on the amount, so that digits can be typed at once.
  let zone = 1;

  function chooseDirection(index: number): void {
    direction = index;
    for (const [each, element] of directions.entries()) element.classList.toggle('chosen', each === index);
  }

  function enter(index: number): void {
    // Wraps around at both ends. With tries there are four zones, and going up from zone 0 gives
    // (-1 + 4) % 4 = 3, the confirmation.
    zone = (index + zones.length) % zones.length;
    const entered = zones[zone]!;
    // Otherwise a field would go on taking digits after the zone moved to the directions or the
    // confirmation.
    for (const { field } of numbers) field.blur();
    if (typeof entered !== 'string') {
      entered.focus();
      entered.select();
    }
    ok.classList.toggle('active', entered === 'ok');
  }

  function turn(by: number): void {
    const entered = zones[zone]!;
    // There are just two directions, so left and right both swap them: 1 - 0 = 1 and 1 - 1 = 0.
    if (entered === 'direction') chooseDirection(1 - direction);
    else if (entered !== 'ok') change(entered, by);
  }

  function confirm(): void {
    // Without tries the spread adds nothing, and the answer has no times member at all.
    void finish('rpa-ctrl-menu-scrollcfg', {
      dir: DIRECTIONS[direction]!.dir,
      amount: read(amount.field, 1),
      ...(withTries && { times: read(tries.field, 20) }),
    });
  }

  show(HINT, ...directions, ...numbers.map(({ line }) => line), ok);
  chooseDirection(direction);
  // Has to follow show, because an element can take the focus only once it is in the document.
  enter(zone);

  return key => {
    // Whatever key isn't named here confirms.
    if (key === 'ArrowUp') enter(zone - 1);
    else if (key === 'ArrowDown') enter(zone + 1);
    else if (key === 'ArrowLeft') turn(-1);
    else if (key === 'ArrowRight') turn(1);
    else if (key === 'Escape') void finish('rpa-ctrl-menu-scrollcfg', { cancel: true });
    else confirm();
  };
}
