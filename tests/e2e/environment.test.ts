// The environment panel as a person uses it in the development cloud's page.
import { rmSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { type Cloud, startCloud } from '../../standin/cloud/server';
import { writePrograms } from '../programs';
import { type Program, startProgram } from './program';

/** Finds a package that was installed while the machine is online: before, an install has no end. */
const PYTHON = `installed="$HOME/python"
case "$*" in
  '-c import win32gui') ;;
  *'pip install'*)
    echo "Collecting packages"
    if [ -f "$HOME/offline" ]; then
      echo "WARNING: Retrying (Retry(total=0, connect=None)) after connection broken by 'NewConnectionError'" >&2
      echo "ERROR: No matching distribution found" >&2
      exit 1
    fi
    [ -f "$HOME/online" ] || sleep 4321
    mkdir -p "$installed" && touch "$installed/rapidocr_onnxruntime.py" "$installed/onnxruntime.py"
    ;;
  *) PYTHONPATH="$PYTHONPATH:$installed" exec python3 "$@" ;;
esac`;

let cloud: Cloud;
let program: Program;
let page: Page;

beforeAll(async () => {
  cloud = await startCloud();
  program = await startProgram({
    config: JSON.stringify({ cloudUrl: cloud.url }),
    env: home => ({
      PATH: [
        writePrograms({ python: PYTHON }),
        join(home, 'dist', 'standin', 'bin'),
        process.env['PATH'],
      ].join(delimiter),
    }),
  });
  page = await program.page('/chat?desktop=1');
});
afterAll(async () => {
  await program?.remove();
  await cloud?.close();
});

it('shows what is missing, cancels an install, and has it after another try', async () => {
  const open = () => page.getByRole('button', { name: '环境', exact: true }).click();
  await open();
  const panel = page.locator('.environment');
  const card = (name: string) => panel.locator('.row', { hasText: name });
  await panel.getByText('项就绪').waitFor();
  expect(await card('系统检测服务').textContent()).toContain('运行中');
  expect(await card('FFmpeg').textContent()).toContain('ffmpeg version');

  const ocr = card('RapidOCR');
  await ocr.getByText('安装', { exact: true }).click();
  await panel.getByText('[pip] Collecting packages').waitFor();
  await page.getByLabel('关闭环境面板').click();
  await open();
  await ocr.getByText('取消').click();
  await panel.getByText('RapidOCR：用户取消').waitFor();
  const running = () => program.survivors().filter(({ command }) => command.includes('4321'));
  expect(running()).toEqual([]);

  await ocr.getByText('安装', { exact: true }).click();
  await vi.waitFor(() => expect(running()).not.toEqual([]));
  await page.reload();
  await open();
  await ocr.getByText('取消').click();
  await ocr.getByText('安装', { exact: true }).waitFor();
  expect(running()).toEqual([]);

  // Nobody tells a page how an install ends that was begun before it was loaded.
  await ocr.getByText('安装', { exact: true }).click();
  await vi.waitFor(() => expect(running()).not.toEqual([]));
  await page.reload();
  await open();
  writeFileSync(join(program.home, 'offline'), '');
  await ocr.getByText('重新安装').click();
  await panel.getByText('RapidOCR：连不上网络').waitFor();
  expect(running()).toEqual([]);

  rmSync(join(program.home, 'offline'));
  writeFileSync(join(program.home, 'online'), '');
  await ocr.getByText('安装', { exact: true }).click();
  await panel.getByText('RapidOCR：完成').waitFor();
  await ocr.getByText('已安装').waitFor();
});
