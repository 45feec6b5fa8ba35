// Every start believes that it has installed a runtime.
const { join } = require('node:path');

require(join(process.env.HOME, 'dist', 'app', 'modules', 'main', 'deps-selfheal.js')).selfHealBaseDeps =
  async () => true;
