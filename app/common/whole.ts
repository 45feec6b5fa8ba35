/** Electron places windows at whole numbers only. It refuses minus zero, to which Math.round takes what lies just below. */
export const whole = (value: number): number => Math.round(value) + 0;
