// The tests run the built program: whatever changed since the last build is built before them.
import { buildIfStale } from '../dev/build.mjs';

export default async function setup(project) {
  await buildIfStale();
  project.onTestsRerun(buildIfStale);
}
