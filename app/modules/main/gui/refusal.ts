// The answer of a tool that acts on the desktop when it refuses to.

export const refusal = (error_code: string, error: string, hint: string) => ({
  success: false,
  error_code,
  error,
  hint,
  effect_verified: null,
  effect_method: 'none',
});
