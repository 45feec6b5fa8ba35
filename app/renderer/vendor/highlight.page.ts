// The code highlighter as the page global that the front end's chat scripts expect.
import hljs from 'highlight.js/lib/common';

Object.assign(window, { hljs });
