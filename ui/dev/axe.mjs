// What axe-core finds seriously wrong with a page, one text for each rule.
import { readFileSync } from 'node:fs';

const axe = readFileSync(new URL('../node_modules/axe-core/axe.min.js', import.meta.url), 'utf8');

// It judges no contrast above a gradient, so the windows wear the strongest colour of their glow all over.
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
