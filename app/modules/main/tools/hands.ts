// The tools that use mouse or keyboard or bring a window to the front. They take turns, and do nothing while a person
// records. Replays take their turns themselves, since a watch does without for most of its time.

/** By name: whether a call of the tool is one of these. */
const HANDS: Record<string, (params: Record<string, unknown>) => boolean> = {
  window_mgmt: ({ action }) => Boolean(action) && action !== 'list' && action !== 'state',
  workspace_activate: () => true,
  workspace_click: () => true,
  workspace_drag: () => true,
  workspace_key: () => true,
  workspace_launch: () => true,
  workspace_scroll: () => true,
  workspace_scroll_capture: () => true,
  workspace_type: () => true,
};

export const needsHands = (tool: string, params: object): boolean =>
  Object.hasOwn(HANDS, tool) && HANDS[tool]!(params as Record<string, unknown>);
