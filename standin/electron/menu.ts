// Native pop-up menus. Tests choose among the items of the last one; a person names an item by its number.
import type { Menu as ElectronMenu, MenuItemConstructorOptions } from 'electron';
import { removeDefaultMenu } from './application-menu';
import { askPerson } from './dialog';

type Item = Pick<MenuItemConstructorOptions, 'label'> & { click?: () => void };

/** Every menu shown so far, the latest last. */
export const shownMenus: Menu[] = [];

export class Menu {
  constructor(readonly items: Item[]) {}

  static setApplicationMenu = (_none: null) => removeDefaultMenu();
  static buildFromTemplate = (template: MenuItemConstructorOptions[]) => new Menu(template as Item[]);

  popup(_options?: Parameters<ElectronMenu['popup']>[0]): void {
    shownMenus.push(this);
    const list = this.items.map(({ label }, index) => `${index + 1}  ${label}`).join('\n');
    askPerson('prompt', list, '').then(
      answer => this.items[Number(answer) - 1]?.click?.(),
      () => {},
    );
  }
}
