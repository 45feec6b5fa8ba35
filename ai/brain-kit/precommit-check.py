"""The commit gate: git runs it before each commit, in the top folder of the project.

It judges what is staged, not what else lies in the folder:
- by the assertions of the project, and by the user's own where VQR_USER_BRAIN names their folder;
- while a task is at work, also by the order of the work: a plan before the first change, changes only in declared
  files, a line in the change log for each of them. With `--assertions` this is left out.

A commit that breaks a rule is refused with the reasons. A fault of the gate itself refuses nothing.
"""
import json
import os
import re
import subprocess
import sys
from collections import namedtuple
from datetime import date, datetime, timezone

# `blob` names the staged text; deleted files, links and submodules have none.
Change = namedtuple("Change", "is_new blob")

# Where the plans and change logs of a project lie.
LOG_FOLDERS = ["", "开发文档", "开发文档/01-变更日志"]
SMALLEST_PLAN = 21

# As long as the lock module keeps a lock that nobody renews.
LOCK_SECONDS = 2 * 60 * 60

# Windows would start a git.exe that lies in the project before the real one.
os.environ["NoDefaultCurrentDirectoryInExePath"] = "1"


def main(*options):
    if git("rev-parse", "--quiet", "--verify", "MERGE_HEAD", check=False):
        # It brings what others have committed already.
        verdicts = []
    else:
        batch = staged_changes()
        verdicts = [*judge_assertions(batch), *([] if "--assertions" in options else judge_order(batch))]
    reasons = [reason for verdict in verdicts for reason in verdict]
    passed = sum(not verdict for verdict in verdicts)
    write_verdict("FAIL" if reasons else "PASS", passed, len(verdicts), reasons)
    if not reasons:
        print("[闸门] 通过（{}/{}）".format(passed, len(verdicts)))
        return 0
    print("[闸门] 提交被拦下，{} 处不符：".format(len(reasons)))
    for reason in reasons:
        print("  · " + reason)
    return 1


def git(*args, check=True, **options):
    return subprocess.run(["git", *args], stdout=subprocess.PIPE, check=check, **options).stdout


def staged_changes():
    """Path to change. A renamed file counts under both names."""
    form = ["--raw", "-z", "--no-renames", "--no-abbrev"]
    # A project may lie below the top of its repository.
    raw = git("diff", "--cached", "--relative", *form).decode("utf-8", "replace")
    fields = raw.split("\0")
    batch = {}
    for description, path in zip(fields[::2], fields[1::2]):
        _, mode, _, blob, status = description.split(" ")
        batch[path] = Change(status == "A", blob if mode.startswith("100") else None)
    return batch


def write_verdict(verdict, score, total, reasons):
    """For the desktop's cockpit, which shows the last one."""
    file = os.path.join(os.fsdecode(git("rev-parse", "--git-dir").strip()), "vqr-gate-last.txt")
    time = datetime.now(timezone.utc).isoformat(timespec="seconds").replace("+00:00", "Z")
    record = {"verdict": verdict, "score": score, "total": total, "reasons": reasons, "time": time}
    try:
        with open(file + ".tmp", "w", encoding="utf-8", errors="replace") as output:
            json.dump(record, output, ensure_ascii=False)
        os.replace(file + ".tmp", file)
    except OSError as error:
        print("[闸门] 结果没能记下来：{}".format(error))


# Files that only the brain writes: an `ai` folder without any of them is the project's own.
OLD_MARKS = ["brain.json", "locks.json", "telemetry.jsonl", "MEMORY.md"]


def brain_entry(name):
    """Projects that an older version set up keep their brain in `ai`."""
    current, old = os.path.join(".vqr", name), os.path.join("ai", name)
    has_old_brain = any(os.path.exists(os.path.join("ai", mark)) for mark in OLD_MARKS)
    return old if has_old_brain and os.path.exists(old) and not os.path.exists(current) else current


def text_of(file):
    try:
        with open(file, encoding="utf-8-sig", errors="replace") as lines:
            return lines.read()
    except OSError:
        return ""


def record_of(file):
    try:
        record = json.loads(text_of(file))
    except ValueError:
        return {}
    return record if isinstance(record, dict) else {}


# Assertions


def sentence(words):
    """Paths and words stand in backticks. A remark in parentheses may follow, such as the date of an entry."""
    quoted = words.replace("{}", r"`([^`]*[^`\s][^`]*)`")
    return re.compile(r"\s*[-*+]\s*" + quoted + r"\s*[。.]?\s*(?:[（(].*)?$")


# The desktop program reads the same sentences with `assertions-runner`.
SYNC = sentence(r"(改了|新增)\s*{}\s*(?:→|->|=>)\s*必须同步\s*{}")
TEXT_FORMS = {"contain": sentence(r"{}\s*必须含\s*{}"), "exclude": sentence(r"{}\s*禁止出现\s*{}")}


def parse_line(line):
    """What a list line asserts; None when it can't be judged."""
    sync = SYNC.match(line)
    if sync:
        verb, files, other = sync.groups()
        when = "added" if verb == "新增" else "changed"
        return {"form": "sync", "when": when, "files": files.strip(), "with": other.strip()}
    for form, words in TEXT_FORMS.items():
        match = words.match(line)
        if match:
            return {"form": form, "files": match.group(1).strip(), "text": match.group(2)}
    return None


# What a fresh list of the user's holds to show how it is done.
EXAMPLES = """
- 改了 `.env` → 必须同步 `.env.example`
- 改了 `package.json` → 必须同步 `README.md`
- 改了 `src/**` → 必须同步 `CHANGELOG.md`
- 新增 `src/**` → 必须同步 `package.json`
- `.env` 禁止出现 `PRIVATE KEY`
- `src/**.js` 禁止出现 `eval(`
- `src/**.js` 禁止出现 `console.log(`
""".split("\n")[1:-1]


def without_examples(lines):
    """As long as all of them stand there as they came, nobody has chosen them."""
    return [line for line in lines if line not in EXAMPLES] if set(EXAMPLES) <= set(lines) else lines


def lines_of(file):
    return re.sub("<!--.*?-->", "", text_of(file), flags=re.S).split("\n")


def assertions():
    folder = brain_entry("assertions")
    names = sorted(os.listdir(folder)) if os.path.isdir(folder) else []
    is_list = re.compile(r"(?!readme).*\.(md|txt)", re.I).fullmatch
    files = [os.path.join(folder, name) for name in names if is_list(name)]
    lines = [line for file in files for line in lines_of(file)]
    user_folder = os.environ.get("VQR_USER_BRAIN", "").strip()
    if user_folder:
        lines += without_examples(lines_of(os.path.join(user_folder, "G-assertions.md")))
    return [assertion for assertion in map(parse_line, lines) if assertion]


def judge_assertions(batch):
    """A list of reasons for each assertion that has to do with the batch."""
    verdicts = []
    # The rules themselves hold the words that they forbid.
    rules = brain_entry("assertions").replace(os.sep, "/") + "/"
    texts = {path: change.blob for path, change in batch.items() if change.blob and not path.startswith(rules)}
    for assertion in assertions():
        is_meant = matcher(assertion["files"])
        if assertion["form"] == "sync":
            meant = {path: change for path, change in batch.items() if is_meant(path)}
            verdict = judge_sync(assertion, meant, batch)
        else:
            verdict = judge_texts(assertion, {path: blob for path, blob in texts.items() if is_meant(path)})
        if verdict is not None:
            verdicts.append(verdict)
    return verdicts


def matcher(pattern):
    """`*` stays in its folder, `**` goes through all below; everything else means itself."""
    path = re.sub(r"^(?:\./|/)+", "", pattern.replace("\\", "/"))
    wild = {"**/": "(?:.*/)?", "**": ".*", "*": "[^/]*", "?": "[^/]"}
    parts = re.split(r"(\*\*/|\*\*|\*|\?)", path + "**" if path.endswith("/") else path)
    return re.compile("".join(wild.get(part, re.escape(part)) for part in parts), re.S).fullmatch


def judge_sync(assertion, meant, batch):
    is_for_new = assertion["when"] == "added"
    causes = [path for path, change in meant.items() if change.is_new or not is_for_new]
    if not causes:
        return None
    if any(map(matcher(assertion["with"]), batch)):
        return []
    return ["{} {}，必须同步 {}".format("新增了" if is_for_new else "改了", causes[0], assertion["with"])]


def judge_texts(assertion, blobs):
    if not blobs:
        return None
    wanted = assertion["text"]
    if assertion["form"] == "contain":
        return ["{} 必须含 {}".format(path, wanted) for path, text in staged_texts(blobs) if wanted not in text]
    return [
        "{} 禁止出现 {}".format(path, wanted)
        for path, text in staged_texts(blobs)
        if any(wanted in line for line in lines_without_comments(path, text))
    ]


def staged_texts(blobs):
    """Each path with its staged text, read in one run of git."""
    output = git("cat-file", "--batch", input="".join(blob + "\n" for blob in blobs.values()).encode())
    start = 0
    for path in blobs:
        end = output.index(b"\n", start)
        size = int(output[start:end].split()[2])
        text = output[end + 1 : end + 1 + size]
        start = end + size + 2
        try:
            yield path, text.decode("utf-8-sig")
        except UnicodeDecodeError:
            yield path, text.decode("gb18030", "replace")


SLASH_LANGUAGES = "js cjs mjs jsx ts tsx vue go rs java php cs kt swift c cc cpp h hpp dart scss less".split()
LINE_COMMENTS = {
    "//": SLASH_LANGUAGES,
    "#": ["", *"py rb sh ps1 yaml yml toml ini conf env example php".split()],
    "--": ["sql", "lua"],
}
BLOCK_COMMENTS = {"/*": ("*/", [*SLASH_LANGUAGES, "css", "sql"]), "<!--": ("-->", "html htm xml svg md vue".split())}


def lines_without_comments(path, text):
    """The lines that hold more than a comment."""
    kind = os.path.splitext(path)[1][1:].lower()
    marks = tuple(mark for mark, kinds in LINE_COMMENTS.items() if kind in kinds)
    blocks = {mark: closing for mark, (closing, kinds) in BLOCK_COMMENTS.items() if kind in kinds}
    closing = None
    for line in text.splitlines():
        closing = closing or next((blocks[mark] for mark in blocks if line.lstrip().startswith(mark)), None)
        if closing:
            _, found, line = line.partition(closing)
            if not found:
                continue
            closing = None
        if not line.lstrip().startswith(marks):
            yield line


# The order of the work


def judge_order(batch):
    """Without a task at work the user commits, who needs no plan."""
    tasks = [(lock, record_of(ticket_file(lock))) for lock in live_locks()]
    tasks = [(lock, ticket) for lock, ticket in tasks if not ticket or is_at_work(ticket)]
    changed = [path for path in batch if not is_record(path)]
    if not tasks or not changed:
        return []
    locks, tickets = zip(*tasks)
    first_day = min(datetime.fromtimestamp(seconds_of(lock.get("opened_at"))).date() for lock in locks)
    verdicts = [judge_scope(changed, locks), judge_plan(changed, tickets, first_day)]
    if not any(station(ticket, "8_changelog").get("skipped") for ticket in tickets):
        verdicts.append(judge_log(changed, first_day))
    return verdicts


def is_at_work(ticket):
    """Not once it has committed. One that has declared no work yet may have a lock, too, for files that it created."""
    return bool(station(ticket, "1_lock").get("done")) and not ticket.get("_last_git_commit")


def live_locks():
    """Those that would refuse another conversation."""
    locks = record_of(brain_entry("locks.json")).get("locks")
    return [lock for lock in locks if isinstance(lock, dict) and is_live(lock)] if isinstance(locks, list) else []


def is_live(lock):
    done, _, total = str((lock.get("session") or {}).get("progress", "")).partition("/")
    is_finished = total != "" and done == total
    age = datetime.now().timestamp() - seconds_of(lock.get("heartbeat_at") or lock.get("opened_at"))
    return not lock.get("soft") and not is_finished and age <= LOCK_SECONDS


def seconds_of(time):
    """Of a point in time like 2026-05-01T08:30:05.123Z; one that can't be read is long gone."""
    try:
        return datetime.strptime(str(time)[:19], "%Y-%m-%dT%H:%M:%S").replace(tzinfo=timezone.utc).timestamp()
    except ValueError:
        return 0


def ticket_file(lock):
    name = re.sub("[^A-Za-z0-9_.-]", "_", str(lock.get("task_id")))
    return os.path.join(".vqr", "tickets", ".ticket-{}.json".format(name))


def station(ticket, key):
    steps = ticket.get("steps")
    return steps.get(key) or {} if isinstance(steps, dict) else {}


def is_record(path):
    """What the pipeline itself writes."""
    return path.startswith((".vqr/", "开发文档/")) or path.endswith(".3qa.md") or "变更日志" in path


def path_key(path):
    """An agent may declare a whole path, and Windows takes names in other capitals for the same file."""
    return os.path.abspath(str(path)).replace("\\", "/").lower()


def judge_scope(changed, locks):
    declared = {path_key(path) for lock in locks for path in lock.get("files") or []}
    outside = [path for path in changed if path_key(path) not in declared]
    return ["不在开工锁声明的文件里：{}".format("、".join(outside))] if outside else []


def judge_plan(changed, tickets, first_day):
    """A plan that was accepted at its station counts from then on, though it may have grown since."""
    accepted = [seconds_of(station(ticket, "4_preflight").get("at")) for ticket in tickets]
    files = [file for file in logs_since(first_day, ".3qa.md") if os.path.getsize(file) >= SMALLEST_PLAN]
    plans = [time for time in accepted if time] + [os.path.getmtime(file) for file in files]
    if not plans:
        return ["没有当天的预案文件（开发文档/01-变更日志/日期.任务名.3qa.md）"]
    late = [path for path in changed if os.path.isfile(path) and os.path.getmtime(path) < min(plans)]
    return ["先改了代码才写预案：{} 比预案还早".format(late[0])] if late else []


def judge_log(changed, first_day):
    text = "\n".join(text_of(file) for file in logs_since(first_day, ".md") if not file.endswith(".3qa.md"))
    missing = [path for path in changed if path.split("/")[-1] not in text]
    return ["变更日志里没有写：{}".format("、".join(missing))] if missing else []


def logs_since(first_day, ending):
    """The files of the log folders that bear a day of the task in their names."""
    for folder in LOG_FOLDERS:
        for name in sorted(os.listdir(folder or ".")) if os.path.isdir(folder or ".") else []:
            day = re.match(r"(?:变更日志-)?(\d{4}-\d\d-\d\d)(?!\d)", name)
            if day and name.lower().endswith(ending) and str(first_day) <= day.group(1) <= str(date.today()):
                yield os.path.join(folder, name)


if __name__ == "__main__":
    try:
        code = main(*sys.argv[1:])
    except Exception as error:
        print("[闸门] 检查自己出错，放行：{}".format(error or type(error).__name__))
        code = 0
    sys.exit(code)
