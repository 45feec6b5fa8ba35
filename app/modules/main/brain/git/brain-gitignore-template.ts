// What a project's repository leaves out: whatever comes anew with each run, and never the project's own work.

/** Files of the brain that change all the time. The login for other programs is one of them. */
export const RUN_FILES = [
  '.vqr/locks.json',
  '.vqr/locks.json.bak*',
  '.vqr/locks-history.jsonl',
  '.vqr/telemetry.jsonl',
  '.vqr/telemetry.jsonl*',
  '.vqr/connections.json',
  '.vqr/tickets/',
  '.vqr/tmp-manifest.json',
  '.vqr/tmp-archive/',
  '.vqr/lifecycle-log.jsonl',
  '.vqr/unauthorized.jsonl',
  '.vqr/unauthorized-archive.jsonl',
  '.vqr/.mcp-token',
];

export const DEFAULT_GITIGNORE = `# 🍞 由 VQR 共享大脑接入时生成（防大目录被纳入版本管理）
node_modules/
dist/
build/
out/
.cache/
*.log
.DS_Store
Thumbs.db
.env
.env.local
logs/
uploads/
tmp/
temp/

# ── 各语言「运行/编译产物」（可重新生成，不该进版本管理）──

# Python：（__pycache__ 是字节码缓存；.venv 是虚拟环境；egg-info 是打包元数据）
__pycache__/
*.py[cod]
*.pyo
.venv/
venv/
env/
*.egg-info/
.pytest_cache/
.mypy_cache/
.ruff_cache/
.tox/
.coverage
htmlcov/

# Go：（编译产物 + 测试缓存）
*.exe
*.exe~
*.dll
*.so
*.dylib
*.test
vendor/

# Java / Kotlin：（编译输出 + 构建工具缓存）
*.class
*.jar
*.war
target/
.gradle/
.mvn/

# Rust：（Cargo 的 target/ 与 Java 共用上面那条）
**/*.rs.bk

# Ruby / PHP / C#：（依赖与产物）
.bundle/
vendor/bundle/
composer.lock
bin/
obj/

# 通用：编辑器与系统（跨语言，用户切 IDE 也会自动带上）
.idea/
.vscode/
*.swp
*.swo
*~
.history/

# ── 共享大脑·运行产物（每次运行都变，不该进版本管理）──
# 🍞 阶段115：只忽略"运行产物"；记忆/观察池/断言/闸门脚本**不忽略**（那是要跟项目走的资产）
${RUN_FILES.join('\n')}
`;
