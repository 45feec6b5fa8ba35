import { expect, it } from 'vitest';
import { sortDialogLines } from '../../../../app/modules/main/gui/ocr_dialog_sort';

const word = (text: string, x: number, w: number, y = 0, h = 20) => ({ text, x, y, w, h });

it('tells who wrote each line of a chat', () => {
  const words = [
    word('好', 860, 20, 103),
    word('吗', 882, 98, 98),
    word('10:42', 420, 160, 0),
    word('Hello', 20, 50, 60),
    word('world', 80, 60, 62),
    word('一段很长的话', 20, 960, 140),
    { text: 'without a place' },
    { x: 1, y: 2 },
    null,
  ];
  expect(sortDialogLines(words, 1000)).toEqual({
    dialogText: '【时间】10:42\n【对方】Hello world\n【我】好吗\n【对方】一段很长的话',
    looksLikeDialog: true,
    them: 2,
    me: 1,
    time: 1,
  });
});

it.each([
  [300, 100, '【对方】'],
  [301, 399, '【我】'],
  [301, 398, '【时间】'],
])('takes a line from %d on, %d wide, for %s', (x, w, tag) =>
  expect(sortDialogLines([word('a', x, w)], 1000)!.dialogText).toBe(`${tag}a`),
);

it('parts words by a gap that suits their height', () => {
  const textWith = (gap: number, h?: number) =>
    sortDialogLines([word('a', 0, 10), { text: 'b', x: 10 + gap, y: h ? 0 : 10, w: 10, h }], 1000)!
      .dialogText;
  expect([textWith(6, 20), textWith(7, 20), textWith(3.6), textWith(3.7)]).toEqual(
    ['ab', 'a b', 'ab', 'a b'].map(line => `【对方】${line}`),
  );
});

it.each([
  [[], 100],
  [null, 100],
  [[{ text: '', x: 1, y: 1 }], 100],
  [[word('a', 1, 1)], 0],
  [[word('a', 1, 1)], NaN],
])('answers nothing for %j in a region %d wide', (words, width) =>
  expect(sortDialogLines(words, width)).toBeNull(),
);
