// The text of whatever was thrown.

/** The message of an error, or the fallback when it has none. */
export function messageOf(error: unknown, fallback = 'unknown'): string {
  const message = (error as { message?: unknown } | null | undefined)?.message;
  if (typeof message === 'string' && message) return message;
  return typeof error === 'string' && error ? error : fallback;
}
