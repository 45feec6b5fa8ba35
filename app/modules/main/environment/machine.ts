// Tells the model what machine it works on, above all how many physical pixels its screens have.
import { release, type } from 'node:os';
import { type Display, screen } from 'electron';
import type { EnvironmentSnapshot } from '../../../channels/environment';
import { messageOf } from '../../../common/error-text';

const SHELL = 'PowerShell (Windows)';
const SHOWN_OF_ERROR = 120;

const scaleOf = ({ scaleFactor }: Display) => scaleFactor || 1;

const physicalSize = (display: Display) => ({
  width: Math.round(display.size.width * scaleOf(display)),
  height: Math.round(display.size.height * scaleOf(display)),
});

export function describeMachine(): EnvironmentSnapshot {
  const os = `${type()} ${release()}`;
  try {
    const primary = screen.getPrimaryDisplay();
    const { width, height } = physicalSize(primary);
    const scaleFactor = scaleOf(primary);
    return {
      os: `${os} (${process.arch})`,
      shell: SHELL,
      screenPhysicalSize: { width, height },
      scaleFactor,
      displays: screen.getAllDisplays().map(display => ({
        ...physicalSize(display),
        logicalWidth: display.size.width,
        logicalHeight: display.size.height,
        scaleFactor: scaleOf(display),
        boundsX: display.bounds?.x ?? 0,
        boundsY: display.bounds?.y ?? 0,
        primary: display.id === primary.id,
      })),
      hint:
        '所有截图/点击的坐标参数都是【屏幕物理像素】。逻辑分辨率 = 物理 ÷ scaleFactor。 ' +
        `主屏物理 ${width}×${height}，缩放比 ${scaleFactor}。`,
    };
  } catch (error) {
    return { os, shell: SHELL, _error: messageOf(error).slice(0, SHOWN_OF_ERROR) };
  }
}
