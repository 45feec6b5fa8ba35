// Counts down to the moment in which the screen is frozen. The main process has a clock of its own for that.
import { byId } from '../elements';

const DEFAULT_SECONDS = 2;

const asked = Number.parseInt(new URLSearchParams(location.search).get('sec') ?? '', 10);
let count = asked >= 1 ? asked : DEFAULT_SECONDS;

const show = () => {
  byId('count').textContent = count ? String(count) : '📸';
};

show();
const clock = setInterval(() => {
  count--;
  show();
  if (count === 0) clearInterval(clock);
}, 1000);
