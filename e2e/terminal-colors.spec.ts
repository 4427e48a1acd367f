import { writeFile } from 'node:fs/promises';
import type { Page } from '@playwright/test';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { contrast } from '#modules/velmora-terminal/readable-color.ts';
import config from '#playwright.config.ts';
import { expect, test } from './app.ts';
import { addHost, openHost, trustServer } from './open-shell.ts';

test.skip(!labWorksHere, 'Real servers need root on Linux.');

// The processor stands in for a graphics card.
const { args = [], ...launchOptions } = config.use?.launchOptions ?? {};
const standIn = ['--use-angle=swiftshader', '--enable-unsafe-swiftshader', '--ignore-gpu-blocklist'];
// It is slow: a small window.
test.use({
  launchOptions: { ...launchOptions, args: [...args, ...standIn] },
  viewport: { width: 640, height: 480 },
});

let lab: Lab;
let port: string;
test.beforeAll(async () => {
  lab = await openLab();
  port = await lab.start('sshd');
});
test.afterAll(() => lab.close());

/** It says of itself that it is slow, and no card. */
const hideStandIn = (page: Page) =>
  page.addInitScript(() => {
    const canvas = HTMLCanvasElement.prototype as { getContext: (...options: unknown[]) => unknown };
    const { getContext } = canvas;
    canvas.getContext = function (kind, options) {
      return getContext.call(this, kind, { ...Object(options), failIfMajorPerformanceCaveat: false });
    };
    const context = WebGL2RenderingContext.prototype;
    const { getParameter } = context;
    context.getParameter = function (name) {
      const isName = [this.RENDERER, 0x9246].includes(name);
      return isName ? 'A card' : getParameter.call(this, name);
    };
  });

/** How well the letters in each of the upper rows can be read on their ground. */
async function readRows(page: Page, count: number): Promise<number[]> {
  const screen = page.locator('[data-active=true] .xterm-screen');
  const { x, y } = (await screen.boundingBox()) ?? { x: 0, y: 0 };
  const clip = { x, y, width: 60, height: count * 18 };
  const picture = (await page.screenshot({ clip })).toString('base64');
  const reader = await page.context().newPage();
  const rows = await reader.evaluate(
    async ([data, number]) => {
      const image = new Image();
      image.src = `data:image/png;base64,${data}`;
      await image.decode();
      const canvas = new OffscreenCanvas(image.width, image.height).getContext('2d');
      canvas?.drawImage(image, 0, 0);
      return Array.from({ length: number }, (_, row) => {
        const pixels = new Uint32Array(canvas?.getImageData(0, row * 18 + 1, 60, 15).data.buffer ?? []);
        return [...new Set(pixels)].map((pixel) => {
          const [red, green, blue] = new Uint8Array(Uint32Array.of(pixel).buffer);
          return `#${[red, green, blue].map((part) => part?.toString(16).padStart(2, '0')).join('')}`;
        });
      });
    },
    [picture, count] as const,
  );
  await reader.close();
  return rows.map(([ground = '', ...colors]) => Math.max(...colors.map((color) => contrast(color, ground))));
}

const paint = String.raw`
sleep 1
# The terminal notes how blue can be read, and then it is another blue.
printf '\033]4;4;#ffffff\033\\\033[H\033[2J\033[34mblue\033[m'
sleep 1
printf '\033]4;4;#3d3d3d\033\\\033]11;#3a3a3a\033\\\033[H\033[2J'
for colors in 34 '2;38;2;90;90;90' '38;2;90;90;90' '2;38;2;220;220;220' '38;2;220;220;220' 2 0; do printf "\033[$colors""mMMMMMMMM\033[m\n"; done
printf end
sleep 600`;

for (const drawnBy of ['a graphics card', 'the browser']) {
  test(`what a program draws can be read, in whichever colours: by ${drawnBy} @wide`, async ({ page }) => {
    if (drawnBy === 'a graphics card') {
      await hideStandIn(page);
      await page.reload();
    }
    await writeFile(`${lab.folder}/home/paint`, paint, { mode: 0o644 });
    await addHost(page, port);
    await openHost(page);
    await trustServer(page);
    const lines = page.locator('[data-active=true]');
    await expect(lines).toContainText('$');
    await page.keyboard.type('sh paint\n');
    await expect(lines).toContainText('end');
    const looks = async () =>
      (await readRows(page, 7)).map((found) => (found > 4.4 ? 'usual' : found > 2.9 ? 'faint' : 'hidden'));
    await expect.poll(looks).toEqual(['usual', 'faint', 'usual', 'faint', 'usual', 'faint', 'usual']);
  });
}
