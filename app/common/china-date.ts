// Today's date in China, which dates the brain's entries wherever the machine stands.

export const chinaDate = () => new Date(Date.now() + 8 * 3_600_000).toISOString().slice(0, 10);
