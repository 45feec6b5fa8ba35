// The agent timeline: a mark for every run of the open conversation; a click goes there.
import { create } from '../../front-end/dom';

const timeline = create('nav', { className: 'agent-timeline', ariaLabel: '运行时间线' });

function markOf(run: HTMLElement): HTMLElement {
  const mark = create('button', {
    type: 'button',
    title: run.querySelector('.request')?.textContent ?? '',
    onclick: () => run.scrollIntoView({ behavior: 'smooth', block: 'center' }),
  });
  mark.dataset['state'] = run.dataset['state'];
  return mark;
}

function show(): void {
  timeline.replaceChildren(...[...document.querySelectorAll<HTMLElement>('.messages .run')].map(markOf));
}

document.body.append(timeline);
show();
new MutationObserver(changes => {
  if (changes.some(({ target }) => (target as Element).matches('.run, .messages, .message-pane, body')))
    show();
}).observe(document.body, { childList: true, subtree: true, attributeFilter: ['data-state'] });
