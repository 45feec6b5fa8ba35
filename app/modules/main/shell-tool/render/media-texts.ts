// What the shell tool says about compositions that can't be rendered and about media commands that can't work.

export const RENDER_REFUSALS = {
  noComposition: (folder: string) =>
    `hyperframes 渲染前校验失败：目录里没有 index.html（${folder}）。请先用 write 工具（path=文件绝对路径，content=完整 HTML 内容）写好符合规范骨架的 index.html，再 render。`,
  unreadable: (failure: string) =>
    `hyperframes 渲染前校验失败：index.html 读取失败（${failure}）。请重写 index.html 后再 render。`,
  inventedInterface:
    'hyperframes 渲染前校验失败：index.html 里出现了自编接口 window.hyperframes.on(\'frame\', ...)——这个接口根本不存在，hyperframes 引擎只认 window.__timelines 注册动画。请先 read skills/media-helper/hyperframes-guide.md 照骨架模板重写（动画用 window.__timelines["main"] = tl），再 render。',
  brokenSkeleton: (missing: string) =>
    `hyperframes 渲染前校验失败：index.html 骨架不完整，缺 ${missing}（hyperframes 规范：最外层 <div id="root" data-composition-id="main" data-duration="60" data-width="1080" data-height="1920" data-fps="30">，每个画面块 <div class="clip" data-start="0" data-duration="5">，动画用 window.__timelines["main"] = tl 注册）。请先 read skills/media-helper/hyperframes-guide.md 照骨架模板重写，再 render。`,
  missingFiles: (references: string) =>
    `hyperframes 渲染前校验失败：index.html 引用的以下素材路径不存在（${references}）。请先用 ls/dir 查素材真实完整路径，把工具返回的路径原样填进 src（禁止心算相对路径），再 render。`,
  imageWithoutLayer: (black: number) =>
    `hyperframes 渲染前校验失败：图片层级被黑底盖住——检测到背景铺底层设置了 z-index:${black}，但图片及图片容器没有任何显式 z-index（默认 0，被背景层压到下面看不见）。请给放 <img> 的容器加更高的 z-index（如 z-index:10，背景铺底层保持最低），保证图片显示在黑底上面，再 render。`,
  imageBelowBlack: (image: number, black: number) =>
    `hyperframes 渲染前校验失败：图片层级低于/等于背景层（图片 z-index:${image} ≤ 背景 z-index:${black}）——图片会被黑底盖住看不见。请把图片容器的 z-index 提到背景层之上（如背景 z-index:1、图片 z-index:10），再 render。`,
  hevcVideo: (references: string) =>
    `hyperframes 渲染前校验失败：以下素材是 HEVC(H.265) 编码，渲染浏览器(chrome-headless-shell) 解不了 HEVC 会永久卡死（${references}）。请先用 ffmpeg 把 HEVC 素材转成 h264（命令：ffmpeg -y -i "源文件" -c:v libx264 -preset fast -crf 23 -pix_fmt yuv420p -c:a aac -b:a 128k "转码后_h264.mp4"），再在 index.html 里把 src 改成转码后的文件，再 render。`,
};

export const MEDIA_REFUSALS = {
  longOptions: (options: string) =>
    `exec 检测到 hyperframes render 命令带了不存在的长参数（${options}）——hyperframes CLI 只认三个参数：目录、-o 输出、-q 质量档。data-fps/data-duration/data-width/data-height 是 index.html 骨架里的 HTML 属性，不是 CLI 参数（--fps/--duration/--width/--height 等 CLI 不认，报 Unknown flag 直接失败）。请把帧率/时长/尺寸写进 index.html 的 data-* 属性，命令只传 "目录" -o "输出.mp4" -q standard。`,
  directFfmpeg:
    'exec 检测到命令直接拼 ffmpeg——引号套引号、中文路径和分号在 PowerShell 命令行里很容易出错，所以没有执行。改法二选一：①视频剪辑/拼接/混音/压缩/变速/抽帧一律调 video 工具（op 参数一次一调，底层已封装 FFmpeg）；②确需裸 ffmpeg（复杂滤镜/转码），先用 write 工具把命令原样写进 .ps1 脚本文件（就写 ffmpeg -i ... 这一行，外面不要再包引号或 here-string），然后 exec 跑 powershell -ExecutionPolicy Bypass -File <脚本路径>。',
  whisper:
    'exec 检测到命令在调用 whisper 命令行（whisper 不是可执行命令——VQR 用的是 faster-whisper Python 库，没有 whisper.exe，这条命令必然报"whisper 不是内部或外部命令"）。听写/转录请用 transcribe 工具（本地 faster-whisper，把音频转成带时间戳的文字分段，默认 base 档最快），禁止用 exec 拼 whisper 命令。',
};

/** What a finished video is found to be. */
export const RENDER_FINDINGS = {
  noPicture: (output: string) =>
    `hyperframes 渲染后自检失败：输出成片没有视频画面流（${output}）。成片无效——请检查 index.html 渲染骨架（根元素 data-composition-id/data-width/data-height 必须存在）后重新 render。`,
  empty: (output: string) =>
    `hyperframes 渲染后自检失败：输出成片时长 0 秒（空片，${output}）。渲染未真正出帧——请检查 index.html 的 data-duration 是否大于 0 后重新 render。`,
  black: (black: string, length: string, percent: number) =>
    `hyperframes 渲染后自检失败：成片大面积黑屏（黑场 ${black}s / 总 ${length}s ≈ ${percent}%）。图片/画面被黑底盖住或素材路径全挂——请先 ls 查素材真实完整路径填进 src，并检查图片容器 z-index 高于背景层，再重新 render。`,
  noSound:
    '⚠️ hyperframes 渲染后自检提醒：成片没有音轨（无声片）。若需要声音，请在 index.html 里内嵌 <audio src="配音文件绝对路径">，或之后用 video 工具 mux_audio 混音。',
  silent: (volume: number) =>
    `⚠️ hyperframes 渲染后自检提醒：成片音量极低（max_volume=${volume}dB，接近静音）。请检查 HTML 内嵌 <audio> 的 src 路径是否正确/音频文件是否有效，或之后用 video 工具 mux_audio 重新混音。`,
};
