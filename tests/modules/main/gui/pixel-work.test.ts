import { expect, it } from 'vitest';
import { matchTemplateAside, measureElementsAside } from '../../../../app/modules/main/gui/pixel-work';
import { measureElements } from '../../../../app/modules/main/gui/rpa_measure';
import { matchTemplate } from '../../../../app/modules/main/gui/rpa_template_match';
import { cut, draw, rect } from './pictures';

it('answers each request as the search itself does, also after one that failed', async () => {
  const page = await draw(
    300,
    200,
    rect(0, 0, 300, 200, '#fff') + rect(50, 60, 80, 20, '#07c') + rect(50, 120, 60, 20, '#333'),
  );
  const anchor = cut(page, 40, 50, 60, 40);
  const matchArgs = [anchor.raw, anchor.width, anchor.height, page.raw, page.width, page.height] as const;
  const searchAll = () =>
    Promise.all([
      measureElementsAside(page.raw, page.width, page.height),
      matchTemplateAside(...matchArgs),
      measureElementsAside(page.raw, page.width, page.height, { axis: 'horizontal' }),
    ]);
  const expected = [
    measureElements(page.raw, page.width, page.height),
    matchTemplate(...matchArgs),
    measureElements(page.raw, page.width, page.height, { axis: 'horizontal' }),
  ];
  expect(await searchAll()).toEqual(expected);
  await expect(measureElementsAside(page.raw, page.width, page.height, null as never)).rejects.toThrow(
    TypeError,
  );
  expect(await searchAll()).toEqual(expected);
});
