// For what may fail without harm: a file that isn't there, a folder that Electron can't name.

export function attempt<Value, Fallback = undefined>(
  action: () => Value,
  fallback?: Fallback,
): Value | Fallback {
  try {
    return action();
  } catch {
    return fallback as Fallback;
  }
}
