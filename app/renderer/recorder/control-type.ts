// Names of control types as people read them.

export const shortControlType = (controlType?: string): string =>
  (controlType ?? '').replace(/^ControlType\./, '');
