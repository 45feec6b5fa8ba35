"""Tells what the machine has: programs, disks, processor and memory."""
import ctypes
import os
import platform
import shutil
import sys

from bridge_process import output_of

IS_WINDOWS = sys.platform == "win32"
GIB = 1024**3

# How each known program tells its version. Others are looked up, never run.
VERSION_ARGUMENTS = {
    "ollama": ["--version"],
    "ffmpeg": ["-version"],
    "7z": ["i"],
    "git": ["--version"],
    "node": ["--version"],
}

# Where installers put programs without telling PATH.
INSTALL_FOLDERS = {
    "ollama": [r"%LOCALAPPDATA%\Programs\Ollama"],
    "7z": [r"%ProgramFiles%\7-Zip", r"%ProgramFiles(x86)%\7-Zip"],
    "git": [r"%ProgramFiles%\Git\cmd"],
    "nvidia-smi": [r"%ProgramFiles%\NVIDIA Corporation\NVSMI"],
    "soffice": [r"%ProgramFiles%\LibreOffice\program"],
}

# The reduced 7-Zip, which the program installs for itself, bears a name of its own.
FILE_NAMES = {"7z": ["7z", "7zr"]}


def check_system_tool(args):
    tool = str(args.get("tool") or "").strip()
    if not tool or os.path.basename(tool) != tool or ":" in tool:
        return {"found": False, "error": f"无效的工具名: {tool}"}
    path = find_program(tool)
    if not path:
        return {"found": False, "error": "未安装"}
    return {"found": True, "version": version_of(tool, path), "full_path": path}


def find_program(name):
    """Finds a program that was installed after this process started, too."""
    folders = os.environ.get("PATH", "").split(os.pathsep) + registered_path()
    folders += [os.path.expandvars(folder) for folder in INSTALL_FOLDERS.get(name, [])]
    endings = [".exe", ".cmd", ".bat"] if IS_WINDOWS else [""]
    files = [file + ending for file in FILE_NAMES.get(name, [name]) for ending in endings]
    for path in (os.path.join(folder, file) for folder in folders for file in files):
        if os.path.isabs(path) and os.path.isfile(path) and os.access(path, os.X_OK):
            return path
    return None


def registered_path():
    """The folders of PATH as the registry has them now."""
    if not IS_WINDOWS:
        return []
    import winreg

    keys = [
        (winreg.HKEY_LOCAL_MACHINE, r"SYSTEM\CurrentControlSet\Control\Session Manager\Environment"),
        (winreg.HKEY_CURRENT_USER, "Environment"),
    ]
    folders = []
    for root, name in keys:
        try:
            with winreg.OpenKey(root, name) as key:
                folders += os.path.expandvars(winreg.QueryValueEx(key, "Path")[0]).split(";")
        except OSError:
            pass
    return folders


def version_of(tool, path):
    if tool not in VERSION_ARGUMENTS:
        return ""
    text, _code = output_of([path, *VERSION_ARGUMENTS[tool]], 4)
    lines = [line.strip() for line in text.splitlines() if line.strip()]
    # A warning may come first: that no server answers, for one.
    return next((line for line in lines if "version" in line), lines[0] if lines else "")


def disk_space(_args):
    disks = []
    for root in fixed_disks():
        try:
            usage = shutil.disk_usage(root)
        except OSError:
            continue
        disks.append({"path": root, "total_gb": in_gib(usage.total), "free_gb": in_gib(usage.free)})
    return {"ok": True, "disks": disks}


def fixed_disks():
    """Leaves out network drives: a lost one would hold up the answer."""
    if not IS_WINDOWS:
        return ["/"]
    fixed = 3
    letters = [f"{chr(code)}:\\" for code in range(ord("A"), ord("Z") + 1)]
    return [letter for letter in letters if ctypes.windll.kernel32.GetDriveTypeW(letter) == fixed]


def system_info(_args):
    total, free = memory()
    return {
        "success": True,
        "os": f"{platform.system()} {platform.release()}",
        "os_version": platform.version(),
        "cpu": platform.processor() or platform.machine(),
        "cpu_cores": os.cpu_count(),
        "memory_total_gb": in_gib(total),
        "memory_free_gb": in_gib(free),
        "python": platform.python_version(),
    }


def memory():
    """Bytes of memory in all, and those that are free."""
    if not IS_WINDOWS:
        page = os.sysconf("SC_PAGE_SIZE")
        return page * os.sysconf("SC_PHYS_PAGES"), page * os.sysconf("SC_AVPHYS_PAGES")

    class MemoryStatus(ctypes.Structure):
        _fields_ = [
            ("length", ctypes.c_ulong),
            ("load", ctypes.c_ulong),
            ("total", ctypes.c_ulonglong),
            ("free", ctypes.c_ulonglong),
            ("others", ctypes.c_ulonglong * 5),
        ]

    status = MemoryStatus(length=ctypes.sizeof(MemoryStatus))
    ctypes.windll.kernel32.GlobalMemoryStatusEx(ctypes.byref(status))
    return status.total, status.free


def in_gib(size):
    return round(size / GIB, 1)
