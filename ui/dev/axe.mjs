// Runs axe-core on a page, and returns a text for each rule that is seriously violated.
import { readFileSync } from 'node:fs';

const axe = readFileSync(new URL('../node_modules/axe-core/axe.min.js', import.meta.url), 'utf8');

// For the contrast check, windows get a plain background in the strongest colour of the gradient. The tool axe-core
// cannot check text on a gradient.
const plain = `.app-shell, .kq-window { background: var(--kq-glow-1) !important }
  * { transition: none !important }`;

export async function seriousFindings(page) {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe);
  const violations = await page.evaluate(async (css) => {
    const style = document.head.appendChild(
      Object.assign(document.createElement('style'), { textContent: css }),
    );
    const results = await window.axe.run({ resultTypes: ['violations'] });
    style.remove();
    return results.violations;
  }, plain);
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .map(({ id, nodes }) => {
      const places = nodes.map(({ target, any }) => `${target.join(' ')} ${any[0]?.message ?? ''}`);
      return [id, ...places.slice(0, 3)].join('\n    ');
    });
}
