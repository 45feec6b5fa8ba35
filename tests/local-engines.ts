// Small stand-ins for the local engines: programs that are installed and started like the real ones and speak as much of
// their protocols as this program and its pages use. BEFORE_SERVING is Python that such a server runs first.
import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { COMFYUI_NODE_PACKS } from '../app/settings';

const SERVER = `
import json, os, sys, threading, time
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer

class Handler(BaseHTTPRequestHandler):
    def reply(self, content, code=200):
        body = json.dumps(content).encode()
        self.send_response(code)
        if origin:
            self.send_header("Access-Control-Allow-Origin", origin)
            self.send_header("Access-Control-Allow-Headers", "*")
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)

    def do_OPTIONS(self):
        self.reply(None)

    def do_GET(self):
        answer = ANSWERS.get(self.path)
        self.reply(answer and answer(), 200 if answer else 404)

    def do_POST(self):
        # A connection that closes with something unread takes the reply with it.
        self.rfile.read(int(self.headers.get("Content-Length", 0)))
        self.reply({"prompt_id": "1"})
        threading.Thread(target=sample).start()

    def log_message(self, *_):
        pass

def serve(port):
    exec(os.environ.get("BEFORE_SERVING", ""))
    ThreadingHTTPServer(("127.0.0.1", port), Handler).serve_forever()
`;

/** Itself, not what looks for it on PATH: the program gives the model runner few seconds to come up. */
const PYTHON = execFileSync('python3', ['-c', 'import sys; print(sys.executable)'], {
  encoding: 'utf8',
}).trim();

/** Knows the models whose files lie in the folder that it was told of. */
export const OLLAMA = `#!${PYTHON}
${SERVER}
import urllib.request

origin = os.environ.get("OLLAMA_ORIGINS")
blobs = os.path.join(os.environ.get("OLLAMA_MODELS", "/nowhere"), "blobs")
names = os.listdir(blobs) if os.path.isdir(blobs) else []
ANSWERS = {"/api/tags": lambda: {"models": [{"name": name} for name in names]}}

if sys.argv[1] == "serve":
    # The process bears the program's name, not that of Python.
    open("/proc/self/comm", "w").write("ollama")
    serve(11434)
elif sys.argv[1] == "list":
    print("NAME    ID    SIZE    MODIFIED")
    with urllib.request.urlopen("http://127.0.0.1:11434/api/tags") as reply:
        for model in json.load(reply)["models"]:
            print(model["name"])
else:
    print("ollama version is 0.31.2")
`;

const COMFYUI = `${SERVER}
origin = sys.argv[sys.argv.index("--enable-cors-header") + 1]
ANSWERS = {"/system_stats": lambda: {"system": {}}, "/object_info": lambda: {"KSampler": {}, "UnetLoaderGGUF": {}}}

def sample():
    for step in range(1, 5):
        print(f"\\r{step * 25:3}%|{'█' * step}{' ' * (4 - step)}| {step}/4 [00:0{step}<00:0{4 - step}, 1.00s/it]", end="", file=sys.stderr, flush=True)
    print(file=sys.stderr, flush=True)

print("Starting server", flush=True)
serve(int(sys.argv[sys.argv.index("--port") + 1]))
`;

/** The engine's own Python. It notes what pip is asked for, and knows no package that is called missing. */
const EMBEDDED_PYTHON = `#!/bin/sh
[ "$1" = -m ] || exec python3 "$@"
echo "$*" >>"$0.asked"
case $* in *missing*) echo 'No matching distribution' >&2 && exit 1 ;; esac
`;

/** Lays the workflow engine with its extensions into a folder. */
export function layComfyUI(dir: string): void {
  const files: Record<string, string> = {
    'python_embeded/python.exe': EMBEDDED_PYTHON,
    'ComfyUI/main.py': COMFYUI,
  };
  for (const name of Object.keys(COMFYUI_NODE_PACKS)) files[`ComfyUI/custom_nodes/${name}/__init__.py`] = '';
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(dir, path)), { recursive: true });
    writeFileSync(join(dir, path), content, { mode: 0o755 });
  }
}
