// Says to the model why a measurement gave no elements, and what to change for the next one.

export interface MeasureDiagnosis {
  problem: string;
  likelyCause: string;
  actions: string[];
}

const percent = (share: number) => Math.round(share * 100);

export const bgNotUniform = (bgRatio: number, minRatio: number): MeasureDiagnosis => ({
  problem: `背景色只占 ${percent(bgRatio)}%（低于 ${percent(minRatio)}% 门槛）—— 这块区域背景不单一`,
  likelyCause: '拍到了照片 / 视频画面 / 复杂网页 / 渐变色背景',
  actions: [
    '改用 ocr 拿文字坐标（有文字的话最省，且坐标零误差）',
    '或用 rpa_template_match 做图标模板匹配（需要预存模板图）',
    '如果确实要测这块，先把区域缩小到一个"背景纯色"的局部再试',
  ],
});

export const regionTooLarge = (bigH: number, regionH: number, borderSkipped: boolean): MeasureDiagnosis => ({
  problem: `找到 1 个高 ${bigH}px 的元素（占区域高 ${percent(bigH / regionH)}%）—— 把整个区域当成一个元素了`,
  likelyCause: '区域内每行都有内容（跨了多类元素），或有贯穿式分隔线/边框',
  actions: [
    '用 x0/y0/x1/y1 缩小区域 —— 只框你肉眼看到的「那几个元素所在的那一段」，不要框整屏',
    '四边再各内缩 10~20px（可能仍含窗口边框或面板分隔线）',
    '如果目标是表格/多列布局，axis 改 "horizontal"，或拆成多个区域分别测',
    ...(borderSkipped ? [] : ['确认 autoSkipBorder 没被关掉（默认开启，会自动跳过贯穿式边框）']),
  ],
});

export const heightOutlier = (outH: number, medH: number, total: number): MeasureDiagnosis => ({
  problem: `${total} 个元素里有一个高 ${outH}px（是其他元素中位高度 ${medH}px 的 ${(outH / medH).toFixed(1)} 倍）—— 它吞掉了好几个元素`,
  likelyCause: '① 区域内混了"高度差异很大"的两类东西（如标题 + 列表）② 或者那一块元素之间没有明显间隙',
  actions: [
    '把区域缩小到「高度相近的同一类元素」那一段（如只要列表就框列表，别带标题）',
    '或把区域上下边界避开标题/分隔区',
    '切不干净时改用 ocr —— 它按词给坐标，天然不受"高度差异"影响',
  ],
});

export const noElements = (regionW: number, regionH: number): MeasureDiagnosis => ({
  problem: '区域里没找到任何规整元素（0 个）',
  likelyCause: '① 元素之间没有间隙，被合并成了一整段 ② 或这块区域本来就是空白/单色',
  actions: [
    '把区域放大一些，让「相邻的几个元素」都框进来（算法靠元素之间的间隙切分）',
    `当前区域 ${regionW}x${regionH} —— 确认里面确实有不止一个可点元素`,
    '改用 ocr（有文字）或 rpa_template_match（有图标）',
  ],
});

export const badInput = (): MeasureDiagnosis => ({
  problem: '输入为空（raw / W / H 缺失）',
  likelyCause: '调用参数错误',
  actions: ['检查是否传了正确的 raw 像素流和宽高'],
});
