// The workspace panel: a strip of tabs, and below it the view of the slot in front. Views stay as they are while another
// slot is in front. A block around each of these scripts keeps their names out of the page's own.
{
  const TAB_BAR = 'slot-tab-bar';
  const OFFICE_AGENT = 'opc_office';
  /** The first one comes to the front. */
  const OFFICE_SLOTS = ['terminal', 'files'];

  /** Where the page has rules of its own for its container, those hold. */
  const STYLE = `
:where(:not([hidden]):has(> .${TAB_BAR})) { position: relative; display: flex; flex-direction: column; height: 100%; overflow: hidden; }
.${TAB_BAR} { display: flex; flex: none; gap: 4px; padding: 6px; overflow-x: auto; }
.${TAB_BAR} button { flex: none; padding: 5px 10px; border: 0; border-radius: 6px; background: none; color: #888;
  font: inherit; font-size: 13px; white-space: nowrap; cursor: pointer; }
.${TAB_BAR} [aria-selected=true] { background: var(--accent, #3b82f6); color: #fff; font-weight: bold; }
.workspace-slot { position: relative; flex: 1; min-height: 0; overflow: auto; }
.workspace-slot[hidden] { display: none; }`;

  const slots: Slot[] = [];
  let active: Slot | undefined;
  let container: HTMLElement | undefined;
  let visibleIds: string[] | undefined;

  const make = <Name extends keyof HTMLElementTagNameMap>(
    name: Name,
    members: Partial<HTMLElementTagNameMap[Name]>,
  ) => Object.assign(document.createElement(name), members);

  const tabOf = (slot: Slot) =>
    make('button', {
      type: 'button',
      role: 'tab',
      ariaSelected: `${slot === active}`,
      textContent: `${slot.icon ?? ''} ${slot.name || slot.id}`,
      onclick: () => SlotManager.activate(slot.id),
    });

  const drawTabs = () => {
    if (!container) return;
    let bar = container.querySelector<HTMLElement>(`.${TAB_BAR}`);
    if (!bar) {
      bar = make('div', { className: TAB_BAR, role: 'tablist' });
      container.prepend(bar);
    }
    const hadFocus = bar.contains(document.activeElement);
    bar.replaceChildren(...slots.filter(({ id }) => visibleIds?.includes(id) ?? true).map(tabOf));
    // Who works with the keyboard goes on from the tab that they chose.
    if (hadFocus) bar.querySelector<HTMLElement>('[aria-selected=true]')?.focus();
  };

  const manager: SlotManager = {
    init(given) {
      container = given ?? document.getElementById('workspaceSlots') ?? undefined;
      if (!container) {
        container = make('div', { id: 'workspaceSlots' });
        (_D.deskView ?? document.body).append(container);
      }
      drawTabs();
    },

    register(slot) {
      if (manager.get(slot.id)) return;
      slots.push(Object.assign(slot, { state: 'idle' as const, node: undefined }));
      drawTabs();
    },

    get: id => slots.find(slot => slot.id === id) ?? null,

    activate(id) {
      const slot = manager.get(id);
      if (!slot || slot === active) return;
      if (active) {
        active.state = 'suspended';
        active.deactivate?.();
        active.node!.hidden = true;
      }
      active = slot;
      slot.state = 'active';
      if (!slot.node) {
        slot.node = make('div', { className: 'workspace-slot', hidden: true });
        slot.node.dataset['slotId'] = slot.id;
        container!.append(slot.node);
        slot.render?.(slot.node);
      }
      slot.node.hidden = false;
      slot.activate?.();
      drawTabs();
    },

    setTabFilter(agentId) {
      visibleIds = String(agentId) === OFFICE_AGENT ? OFFICE_SLOTS : undefined;
      if (visibleIds && !visibleIds.includes(active?.id ?? '')) manager.activate(visibleIds[0]!);
      drawTabs();
    },
  };

  document.head.append(make('style', { textContent: STYLE }));
  if (typeof _D === 'undefined') Object.assign(window, { _D: {} });
  _D.SlotManager = manager;
  Object.assign(window, { SlotManager: manager });
}
