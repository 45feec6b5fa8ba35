// The packages that the portable runtimes need.
import type { SelfHealOptions } from './deps-selfheal';

/** Answers whether a package was installed; nothing here installs one yet. */
export async function selfHealPackDeps(_options: SelfHealOptions): Promise<boolean> {
  return false;
}
