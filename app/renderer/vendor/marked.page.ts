// The Markdown renderer as the page global that the front end's chat scripts expect.
import * as marked from 'marked';

Object.assign(window, { marked });
