// What the model reads about tools, in English: one line or a short paragraph each. What a parameter means stands in
// the tool's schema; rules of behaviour are sections of the system prompt.

/** The standard tools, those that the cloud service provides among them. */
export const ZID_TOOL_DESCRIPTIONS = {
  read: 'Read a text file and return its content as it is, without line numbers. UTF-8, GBK and UTF-16 are recognised.',
  write: 'Create or fully replace a UTF-8 text file.',
  edit: 'Edit an existing UTF-8 text file by replacing literal text.',
  read_image:
    'Read a PNG/JPEG/WebP/GIF file and return the image itself. The format is taken from the content, so a file whose extension names another of these formats is fine. Large images are checked and scaled down before the next model request: no image library or thumbnail is needed just to look. Independent files may be read a few at a time in parallel. The current model must accept images.',
  glob: 'Find files whose paths match a glob pattern. Returns absolute paths of files, never folders; dependency, build, cache and version-control folders are left out. At most 500 paths come back, with the total count and whether the list was capped. To see the entries of one folder, use ls.',
  grep: 'Search file contents with a ripgrep regular expression. Returns the matching lines with file and line number, at most 200, and whether more were dropped. To see the context of a match, read the file.',
  pwsh: "Run one PowerShell command and return its standard output and standard error. Every call is a fresh process: no folder, variable or function carries over, so pass the working folder as `workdir` instead of using cd. Write paths in Windows form and read environment variables as `$env:NAME`. A non-zero exit is reported with its exit code and the most likely reason. A file operation that the permission rules block is a policy refusal, not a fault of the command: don't retry it in another way. Long output is cut to its tail, and the full text is saved to a file whose path is given. A command that was killed by force was interrupted; it did not fail. With `run_in_background` the call returns a job id at once: read the job's output with `job_output`, stop it with `job_kill`.",
  web_search:
    'Search the web for current information. Pass one to four queries in the required `queries` list. Returns an optional summary answer and a list of source addresses.',
  web_fetch: 'Fetch the content of one given HTTP or HTTPS address and return it decoded to text.',
  job_output:
    'Read a background job. A streaming job gives only the output since the last read; a job with a final result gives it once the job has ended. Every reply ends with the status of the job. Reading does not wait unless `wait` is set, and then only up to a fixed limit.',
  job_list: 'List your background jobs, running and finished, with their ids, kinds and states.',
  job_kill:
    'Ask a running background job to stop. The call returns at once; the job ends as killed when its work has stopped.',
  skill:
    "Load the full instructions of an available skill by its exact name in this conversation's skill catalogue. Do so before acting on a task that names the skill or plainly matches it.",
  todo_write:
    'Record and update a structured task list. Every call sends the whole list, which replaces the previous one. Write one item for each concrete step. An item is `pending`, `in_progress` or `completed`: keep exactly one item in progress while you work, and mark an item completed the moment it is done, not in batches. Never mark an item completed while its work is partial or failing. Skip the list for a trivial task of one step.',
  create_goal:
    "Create one persistent goal for this conversation when the person's direct request is a long-running objective that should go on across automatic continuations. The intent may be inferred from the request. Not for trivial work. Requests that come from a subagent or from anything but a person are refused.",
  get_goal:
    'Read the current goal: id and revision, objective, phase, completed continuations and their limit, the reason of a block, and whether another continuation is armed. Call it before updating a goal.',
  update_goal:
    'Update the exact current revision of the goal. Editing, pausing and resuming need a direct request from the person; during an automatic continuation you may also complete or block the goal. Blocking is refused before a minimum number of continuations, and `blocked_reason` must explain it.',
  ask_user_question: 'Questions to put to the user before going on.',
  exit_plan_mode:
    "Only in plan mode: present the whole plan as Markdown, headed by a title, for the user's review. On approval plan mode ends and you carry the plan out; otherwise the result holds the user's feedback.",
  present:
    'Declare existing files as the final deliverables. When you have written a file that the user asked to receive, call this after writing it and before your final answer, also when a shell command or code made the file. Naming a path in the answer does not replace the call. Every file must already exist. The user opens the current files themselves; their contents are neither copied nor kept.',
  subagent:
    'Hand a self-contained task to a separate agent with a context of its own, so that focused work does not fill this conversation. Only its result comes back. The prompt must stand alone: the agent sees nothing of this conversation.',
  subagent_fork:
    'Hand a task to a child agent that inherits the completed turns of this conversation, though not the turn in progress. Use it for follow-up work that builds on that context. Only its result comes back.',
  list_subagent_models:
    "List the providers for subagents, their models and a model's reasoning levels, without changing the current agent. The catalogue is advisory. Pass the ids to a delegation tool as `provider`, `model` and `reasoning_effort`.",
  workflow: `Run a script that orchestrates subagents at scale, for work that fans out into many independent pieces.

Describe the workflow in \`meta\`, as JSON: a short name and a description, optionally when to use it and a list of phases. \`script\` is the bare body of the script: it may await at top level and must end by returning a value that can be written as JSON.

The body may call these hooks: \`agent(prompt, options)\` runs one agent, with an optional restricted JSON Schema for a structured answer; \`pipeline(items, ...stages)\` runs every item through the stages without barriers; \`parallel(thunks)\` runs thunks side by side and waits for all; \`phase(title)\` starts a phase; \`log(message)\` reports progress; \`args\` holds the arguments of the call.

A misused hook ends the script. Caps on concurrency and on the number of agents apply. The script has no access to files, the network or timers. The call returns when the script has finished.`,
  ralph:
    'Run a loop of fresh agents in the foreground toward one fixed objective, only when the person asks for it explicitly. Every pass opens a new child without earlier conversation: the shared workspace is the long-term memory, and only a bounded structured report passes from one to the next. The call returns on completion, on a concrete blocker or at the limit of passes. Ordinary long work in this conversation belongs to the goal tools.',
} as const;

/** Tools that the standard set lacks. */
export const VQR_ONLY_TOOL_DESCRIPTIONS = {
  ls: 'List the entries of one directory (files and subfolders, this level only). Use this instead of shell `dir` / `Get-ChildItem`.',
} as const;

/** Rules for the system prompt. */
export const ZID_TOOL_SECTIONS = {
  pwsh: 'A non-zero exit is reported with its exit code; look into it before going on. On Windows a killed process ends with exit code 1 and no mark of a signal, so a bare exit 1 after an interruption is a termination, not a failed command.',
  jobs: 'Keep track of the id of every background job. You are told when a job ends, so never poll in a loop or sleep: go on with independent steps and collect the job later with `job_output`.',
  glob: 'To find files by path pattern, use the glob tool, not a shell search. A pattern without "/" matches base names at any depth.',
  workflow:
    'Use the workflow tool only when the user explicitly asks for a workflow or for large multi-agent orchestration.',
} as const;
