// Texts as HTML: what a model wrote is formatted, and nothing else of it takes effect.

const SAFE_ADDRESS = /^(https?|mailto):/i;
const SAFE_IMAGE = /^(https?|data|file|localfile):/i;

const escapeText = (text: string) => {
  const element = document.createElement('i');
  element.textContent = text;
  return element.innerHTML.replaceAll('"', '&quot;');
};

/** In place of what the browser says in English when nobody answers. */
const sayInstead = (text: string) => (): never => {
  throw new Error(text);
};

const CLOUD_IS_AWAY = '连不上云端，请检查网络后重试';

let markdown: import('marked').Marked<string, string> | undefined;

/** The library may load after this script. */
function markdownFormat() {
  markdown ??= new marked.Marked<string, string>({
    breaks: true,
    renderer: {
      html: ({ text: html }) => escapeText(html),
      text(token) {
        // After `<code>` and its like, the library takes every text for HTML that is escaped already.
        if ('escaped' in token) token.escaped = false;
        return false;
      },
      link({ href, tokens }) {
        const inner = this.parser.parseInline(tokens);
        return SAFE_ADDRESS.test(href) ? `<a href="${escapeText(href)}" target="_blank">${inner}</a>` : inner;
      },
      image: ({ href, text: name }) =>
        SAFE_IMAGE.test(href)
          ? `<img src="${escapeText(href)}" alt="${escapeText(name)}">`
          : escapeText(name),
    },
  });
  return markdown;
}

const renderMarkdown = (text: string) => markdownFormat().parse(text, { async: false });
