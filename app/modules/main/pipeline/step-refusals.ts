// What the agent is told when a station can't be marked done: what is missing, and how to go on.

/** Names in angle brackets are filled in. */
export const REFUSALS = {
  NO_WORKSPACE: {
    message: '拿不到工作区目录，没法记录进度。',
    hint: '让用户在左下角「产物目录」选一个文件夹，然后重新调本工具。**不要改用相对路径继续**（会记到程序目录，用户看不到进度）。',
  },
  WORKSPACE_GONE: {
    message: '<why>',
    hint: '用户重新选好目录之后再调本工具。',
  },
  STEPS_LOAD_FAILED: {
    message: '12 站定义加载失败（ai/tools/brain-ticket 不可用）。',
    hint: '这是安装损坏，**重试也没用**。请告诉用户「VQR 安装文件缺失，需要重装或更新客户端」。',
  },
  UNKNOWN_STEP: {
    message: '认不出这个站点：「<step>」。',
    hint: '用下面 available 里的 step key 重调（如 step:"4_preflight"）。',
  },
  COMMIT_NOT_CALLED: {
    message: '第 <N> 站「<name>」不能自报 —— 必须真的用过 `git_commit` 工具。',
    hint: '调 `git_commit(message:"说明这次改了什么")`。**注意：用 `pwsh` 跑 git commit 不算** —— 流水线只认 `git_commit` 工具的记录，用 pwsh 提交过的请再用 `git_commit` 走一次（它会把记录写进凭证）。',
  },
  MEMORY_NOT_READ: {
    message: '第 2 站不能空口标记 —— 记忆文件还没被真正读过<detail>。',
    hint: `正解：
  1. 记忆会在**发消息时自动读取并注入**（桌面端 memory-snapshot → system prompt 靠前位置）
  2. 如果你看不到任何记忆内容，说明这次请求没带上快照 —— 让用户**再发一条消息**即可（第二轮起生效）
  3. 记忆文件在：\`%APPDATA%/vqr-desktop/brain/G-rules.md\`（全局规则） + \`<工作区>/.vqr/memory/L3-project.md\`（项目记忆）
  4. 读到了就在 evidence 里**复述你实际看到的规则条目**（至少 2 条），别写"已读"这种虚的`,
  },
  PREFLIGHT_NOT_RUN: {
    message: '第 3 站不能空口标记 —— 你还没调过 `pipeline_preflight` 查影响面。',
    hint: '按这个顺序做：① 调 `pipeline_preflight(file:"要改的文件", symbol:"要改的函数")` 查谁引用了它 → ② 在对话里回答三问九项（调用链 / 修复策略 / 验证方案）→ ③ 写进 `.3qa.md` → ④ 再回来调 `pipeline_step_done(step:"4_preflight", evidence:"...")`。**别跳过 ① 直接标记**（这一步是硬校验，调没调过有记录）。',
  },
  SYMBOL_REQUIRED: {
    message: '改函数必须给 `symbol` —— 你只查到了文件级关联方，噪音太多。',
    hint: '重调一次把函数名带上：`pipeline_preflight(file:"要改的文件", symbol:"要改的函数名")`。实测差异：不带 symbol 返回 50 个关联方（展开 17 个），带 symbol 只返回 11 个（展开 3 个），砍掉 78% 噪音。  · **如果你是新建文件 / 整文件重写** ⇒ 别硬凑 symbol，调本工具时传 `is_new_file: true` 即可豁免（这是正当出口，不是绕过）。',
  },
  PLAN_INCOMPLETE: {
    message: '第 3 站「侦察+预案」还差一步：<why>',
    hint: '按下面缺的项补进 `.3qa.md`（同日期的那个文件），补完再调本工具：缺「调用链」→ 写清谁引用了你要改的东西（用 pipeline_preflight 查，别凭印象）；缺「修复策略」→ 写清怎么改、能否靠删代码解决、有没有现成可复用的；缺「验证方案」→ 写清真信号是什么（不是"AI 说好了"）；缺「规则前提」→ 逐条列条件并给证据（纯代码任务写"本轮不涉及"即可）。',
  },
  SELFCHECK_NO_PROOF: {
    message: '第 7 站「自检」还要补实证：<why>',
    hint: '<advice>',
  },
  GROWTH_NOT_SEDIMENTED: {
    message: '第 10 站不能空口标记 —— 这次踩的坑还没落到文件里（5 个落点一个字都没变）。',
    hint: '调 `sediment` 工具把经验写进去，按两个问题选落点：①「换个项目还需要吗」→ 需要传 `layer:"user"`，不需要传 `layer:"project"`；②「机器能判吗」→ 能就写 `type:"assertion"`（三种句式之一），不能就写 `type:"rule"`。**如果这次确实没学到新东西** ⇒ evidence 里写明「无新经验」+ 原因，即可通过。',
  },
  STEP_NOT_SKIPPABLE: {
    message: '这一站不能跳过 —— 它是流水线的支点。',
    hint: '去掉 `skip:true`，真的把这站做完再标记。不可跳的 7 站：技能加载 / 读记忆 / 侦察+预案 / 开工锁 / 改码 / 自检 / 闸门提交。（可跳的只有：改码质量 / 变更日志 / 文档联动 / 规则生长 / 部署）',
  },
  SKIP_REASON_VAGUE: {
    message: '跳过必须写清理由 —— 现在写的是「<reason>」，太敷衍。',
    hint: '在 evidence 里写清「为什么这站这次不适用」，8 字以上，例如：「这次没改任何接口，不需要更新接口契约文档」/「纯静态页面没有可部署的东西，跳过部署」/「这次只是调参数，没有新经验可沉淀」。',
  },
  EVIDENCE_TOO_SHORT: {
    message: '这一站的 evidence 不合格：<why>',
    hint: 'evidence 要写**可核对的事实**，含文件名 / 数字 / 工具名至少一个。反例：「已完成」「我查了没问题」；正例：「查了 3 个引用方，写在 2026-11-14.3qa.md」「跑了 npm test，12 passed」。',
  },
  FILES_REQUIRED: {
    message: '第 4 站「开工锁」必须给 `files` 参数 —— 你还没声明要改哪些文件。',
    hint: '传 `files: ["相对路径1", "相对路径2"]`（相对工作区，不是绝对路径）。这是闸门判断"哪些文件允许改"的唯一依据——缺了它，你后面所有写操作都会被流水线拦住。',
  },
  STEP_ORDER: {
    message: '顺序不对：第 4 站「开工锁」不能在第 3 站「侦察+预案」之前完成。',
    hint: '先做第 3 站：调 `pipeline_preflight` 查影响面 → 在对话里写三问九项 → 写进 `.3qa.md` → 调本工具标 `step:"4_preflight"` → **然后**再回来调 `pipeline_step_done(step:"1_lock", files:[...])`。（没侦察就锁文件 = 锁了个猜测，所以顺序不能反）',
  },
  WRITE_FAILED: {
    message: '写进度失败 —— 工作区可能不可写：<root>',
    hint: '让用户确认这个目录的写入权限（是否只读、是否被占用），或换一个工作区。**重试本工具没用**，先解决权限问题。',
  },
} as const;

export type RefusalCode = keyof typeof REFUSALS;

/** Parts of the texts above that depend on what was found. */
export const DETAILS = {
  LAST_READ: '（上次读取：<files> 个文件 / <items> 条 / <chars> 字符）',
  NEVER_READ: '（一条读取记录都没有）',
  RECITAL: `evidence **每一行都要以「全局自检清单」里某条规则的原文开头**，再写本轮怎么做的。<sample><hits>
   【三个最常见的错】
     ① 写成 \`1. 2. 3.\` 编号列表 → **判据不认**（它按清单原文关键词匹配）
     ② 只写「已自检」「检查过了」→ 空话，必拒
     ③ 写了自己的检查项但**不是清单原文** → 也拒（清单是跨项目通用的那份，不是你自己想的）
   【清单在哪】用 \`read\` 读 \`<file>\`（它不在工作区里，**别去 grep 目录**）。`,
  SAMPLE: `
   【正确格式 · 直接用你清单里的规则原文开头】
     <head1> → 本轮……（你怎么做的、证据是什么）
     <head2> → 本轮……（同上）
`,
  HITS: `
   【本次命中】<n> 条真实清单项`,
  ENOUGH_HITS: '（已达门槛，若仍被拒请检查是否写在了错误的位置）',
  MISSING_HITS: '（**至少要 2 条**，还差 <shortfall> 条）',
} as const;

export const fill = (text: string, values: Record<string, string | number>): string =>
  text.replace(/<(\w+)>/g, (place, name: string) => String(values[name] ?? place));
