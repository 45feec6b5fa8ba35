// The tool that shows the agent a window, a part of the screen or all of it, and how places in the picture convert to
// places on the screen.
import { type NativeImage, type Size, screen } from 'electron';
import { messageOf } from '../../../common/error-text';
import type { ParametersOf } from '../../../common/tool-types';
import { saveImage } from '../data/attachment-store';
import { encoded, lookAt, physicalSizeOf, pngOf, regionOf, rgbOf } from '../gui/display-picture';
import { measureElementsAside } from '../gui/pixel-work';
import { PLACE_PROPERTIES, type Rectangle } from '../gui/rectangle';
import { saveScreenshot } from '../gui/screenshot-file';
import { captureWindow } from '../gui/window-capture';
import { resolveWritePath } from '../permissions/resolve-write-path';
import ocrTool from './ocr';
import { defineTool } from './tool-sdk';

/** The widest picture that the model gets. */
const MAX_W = 1920;

/**
 * `as const` keeps `type` as the literal 'number' rather than any string, so a parameter type can
 * be derived from the schema.
 */
const edge = (description: string) => ({ type: 'number', description }) as const;

const parameters = {
  type: 'object',
  properties: {
    windowTitle: {
      type: 'string',
      description:
        'Window title (substring, case-insensitive). Captures that WHOLE window including title bar. 🔴 与 bounds 同时传时本参数生效、bounds 被忽略。PREFERRED over bounds — do not compute bounds yourself.',
    },
    hwnd: {
      type: 'string',
      description:
        'Window handle from window_mgmt list. More reliable than windowTitle (titles change when files are saved). 🔴 **与 bounds 同时传时 hwnd 生效、bounds 被忽略**（实测）—— 要截区域就**只传 bounds**，别带 hwnd/windowTitle；要截整个窗口就只传 hwnd。',
    },
    bounds: {
      type: 'object',
      description:
        'Optional capture region {x, y, width, height} in PHYSICAL screen pixels. Omit it for the full screen. When only part of the screen is needed (a dialog, an input box, a list area), first estimate where that part lies and capture only it: a smaller region runs faster, yields fewer OCR characters and costs less. Omit it only when the full-screen state is truly needed.',
      properties: PLACE_PROPERTIES,
    },
    outputDir: {
      type: 'string',
      description:
        'Optional output directory path. Screenshot will be saved to {outputDir}/screenshots/ instead of os temp dir.',
    },
    ocr: {
      type: 'boolean',
      description:
        'Run OCR on screenshot and return text + word-level coordinates. Automatically injected by server when model lacks vision capability.',
    },
    measure: {
      type: 'object',
      description:
        "Measure clickable elements in the captured image by pixel analysis. Returns each element's bounding box and its screen-physical centre (screenCx, screenCy), ready for the click tool without manual arithmetic. Use it instead of estimating coordinates by eye, which can be off by tens of pixels. Works only on regions with a fairly uniform background and regularly arranged elements (menus, lists, toolbars), and says when a region is unsuitable.",
      properties: {
        x0: edge('Analysis region left edge, in IMAGE pixels (not screen). Omit to use whole image.'),
        y0: edge('Analysis region top edge, in IMAGE pixels.'),
        x1: edge('Analysis region right edge, in IMAGE pixels.'),
        y1: edge('Analysis region bottom edge, in IMAGE pixels.'),
        axis: {
          type: 'string',
          enum: ['vertical', 'horizontal'],
          description:
            'vertical (default) for stacked lists/menus; horizontal for side-by-side button rows/tabs.',
        },
        maxCount: { type: 'number', description: 'Max elements to return (default 60).' },
      },
    },
  },
} as const;

/**
 * Derived from the schema above, so a parameter added or changed there changes the type that the
 * functions below work with.
 */
type Params = ParametersOf<typeof parameters>;

export default defineTool({
  name: 'workspace_screenshot',
  description: 'Take a screenshot (full screen or region) and return the PNG plus physical-pixel bounds.',
  risk: 'safe',
  timeoutMs: 30_000,
  concurrencySafe: true,
  parameters,
  // A named window takes precedence over `bounds`. Empty strings count as not given and lead to
  // the region path, which alone needs the workspace folder, for resolving `outputDir`.
  run: (params, ctx) =>
    params.windowTitle || params.hwnd ? captureNamed(params) : captureRegion(params, ctx?.workspaceDir),
});

/**
 * The width limit is handed to `captureWindow`, so the picture isn't reduced again here. On
 * failure the window and the hint still go back, with the error code in place of a picture.
 */
async function captureNamed(params: Params) {
  const capture = await captureWindow(params, { widest: MAX_W });
  const { window, bounds, hint } = capture;
  if (!capture.ok) return { success: false, error_code: capture.error, captured: false, window, hint };
  const { buf: png, size } = capture;
  // A failed save doesn't cost the caller the picture: the error becomes a field, cut to 120
  // characters, and the image is still returned.
  const saved = await saveImage(png, { mediaType: 'image/png' }).then(
    ({ attachmentId, path }) => ({ attachmentId, attachmentPath: path }),
    (error: unknown) => ({ attachmentError: messageOf(error).slice(0, 120) }),
  );
  const base64 = png.toString('base64');
  // OCR works on the saved file, so it is left out when saving failed, even if it was asked for.
  return {
    success: true,
    captured: true,
    window,
    bounds,
    image_bounds: capture.image_bounds,
    ...conversion(capture.shown, size),
    fallback: capture.fallback,
    image_base64: base64,
    base64,
    mime: 'image/png',
    ...saved,
    ...(params.ocr && 'attachmentPath' in saved && { ocr: await readText(saved.attachmentPath) }),
    hint,
  };
}

/**
 * Saving, OCR and measuring all use the picture in full size; only the copy that is returned may
 * be reduced. Reducing it earlier would cost detail and shift the measured places.
 */
async function captureRegion(params: Params, workspaceDir?: string) {
  const wanted = regionOf(params.bounds);
  const { png, picture, region } = await takePicture(wanted);
  const { outputDir } = params;
  // A given folder is resolved to an absolute path first. Without one, `saveScreenshot` gets no
  // folder.
  const saved = await saveScreenshot(png, outputDir && resolveWritePath(outputDir, false, workspaceDir).abs);
  const ocr = params.ocr && saved.tempPath ? await readText(saved.tempPath) : undefined;
  const measured = params.measure && saved.tempPath && (await measure(picture, region, params.measure));
  const size = picture.getSize();
  // The size must come from the same branch as the bytes, because the conversion below has to fit
  // the picture that is really returned.
  const returned = size.width > MAX_W ? await encoded(picture, MAX_W) : { png, size };
  // Entries whose condition fails are falsy and are dropped when the hint is joined.
  const hints = [
    `截图已返回（${wanted ? '区域' : '全屏'} ${region.width}x${region.height}）。`,
    ocr?.success && '**已含 OCR 文字**（不用再单独调 ocr）',
    measured && measured.count > 0 && `**已含 measure 测量**（${measured.count} 个元素框，可直接用坐标点）`,
    '看图即可判断"当前屏幕是什么"；**操作是否成功由各操作工具的 effect_verified 负责，不要靠截图确认**。',
    '🔴 `bounds` 是**屏幕绝对坐标**（和 rpa_uia 同系）；整张图本身就对应这块区域。',
  ];
  // `bounds` names the part of the screen and stays the same when the returned picture is reduced;
  // `image_size` and the formula account for the reduction.
  return {
    success: true,
    base64: returned.png.toString('base64'),
    mime: 'image/png',
    ...saved,
    ...(ocr && { ocr }),
    ...(measured && { measured }),
    bounds: region,
    screenPhysicalSize: physicalSizeOf(screen.getPrimaryDisplay()),
    ...conversion(region, returned.size),
    hint: hints.filter(Boolean).join(' '),
  };
}

async function takePicture(wanted?: Rectangle) {
  try {
    const view = await lookAt(wanted);
    // The PNG is encoded from the unreduced picture, and the view adds that picture and the region
    // it shows.
    return { png: await pngOf(view.picture), ...view };
  } catch (error) {
    throw new Error(`截图失败: ${messageOf(error)}`);
  }
}

const readText = (imagePath: string) => ocrTool.run({ imagePath, language: 'chi_sim' });

const UNEVEN =
  '该区域背景不单一（照片/视频/复杂网页），像素测量不可靠 —— 改用 ocr 或 rpa_template_match 拿坐标。';

/**
 * Box positions are relative to the picture, and the centres are moved by the region's origin:
 * with a region at x 400, a centre at 25 becomes 425. That holds only while one picture pixel is
 * one screen pixel, so the picture passed in must not be reduced.
 */
async function measure(picture: NativeImage, region: Rectangle, options: NonNullable<Params['measure']>) {
  const { x0, y0, x1, y1, axis, maxCount } = options;
  const { width, height } = picture.getSize();
  // Edges that were left out stay undefined in the request; just the axis and the maximum get
  // defaults here.
  const request = { x0, y0, x1, y1, axis: axis ?? 'vertical', maxCount: maxCount ?? 60 };
  try {
    // Raw pixels carry no dimensions, so width and height must be those of the same picture.
    const result = await measureElementsAside(await rgbOf(picture), width, height, request);
    const { reliable, bg, bgRatio, count, boxes, diagnosis } = result;
    // An unreliable result keeps its boxes and gains a hint that points to other ways. The ratio
    // is rounded to three decimals: 0.87654 becomes 0.877.
    return {
      reliable,
      bg,
      bgRatio: Math.round(bgRatio * 1000) / 1000,
      count,
      elements: boxes.map(box => ({
        x: box.x0,
        y: box.y0,
        w: box.w,
        h: box.h,
        screenCx: region.x + box.cx,
        screenCy: region.y + box.cy,
      })),
      ...(!reliable && { hint: UNEVEN }),
      ...(diagnosis && { diagnosis }),
    };
  } catch (error) {
    // A failed measurement is reported inside the result, so the screenshot itself still goes
    // back. The count of 0 also keeps the hint from announcing measured elements.
    return { reliable: false, count: 0, elements: [], error: `测量失败: ${messageOf(error)}` };
  }
}

const fourDecimals = (value: number) => Math.round(value * 10_000) / 10_000;

/** How places in the returned picture, which shows this part of the screen, become places on the screen. */
function conversion({ x, y, width, height }: Rectangle, size: Size) {
  // Each axis has its own factor. A region 2560 by 1440 at (0, 0), returned as 1920 by 1080, gives
  // 1.3333 for both, so picture x 960 becomes about 1280. `image_scale` holds just the horizontal
  // factor, while the formula uses both.
  const [sx, sy] = [fourDecimals(width / size.width), fourDecimals(height / size.height)];
  return {
    image_size: size,
    image_scale: sx,
    coord_formula: `屏幕X = ${x} + 图内x × ${sx}；屏幕Y = ${y} + 图内y × ${sy}`,
  };
}
