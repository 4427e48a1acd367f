/*
 * Takes a costly rule the whole way: from the saved preferences through two highlighters, which
 * each report it to their callback, to the single alert and the preferences read back.
 */
import { expect, test, vi } from 'vitest';
import { i18n } from '#core/localization/i18n.ts';
import { startTestDatabase } from '#host/database/test-database.ts';
import {
  getTerminalPreferences,
  saveTerminalPreferences,
} from '#session/terminal-preferences/terminal-preferences-store.host.ts';
import { OutputHighlighter } from './output-highlighter.ts';
import { switchOffCostlyRule } from './switch-off-costly-rule.ts';

test('a rule that takes too long is switched off, the user is told once, and the others go on', async () => {
  const show = vi.fn().mockResolvedValue(null);
  const data = await startTestDatabase(undefined, { alerts: { show } });
  await i18n.changeLanguage('en-US');
  const rule = { enabled: true, color: '#f00', note: '' };
  // The first pattern wants 2500 times “a” and then a “b”. Lines of 8000 “a” keep it busy and
  // never match, so they must come back unchanged.
  const keywordHighlight = {
    enabled: true,
    rules: [
      { ...rule, pattern: '(a{50}){50}b' },
      { ...rule, pattern: 'error' },
    ],
  };
  await saveTerminalPreferences({ keywordHighlight });

  const switchingOff: Promise<void>[] = [];
  for (const _terminal of ['first', 'second']) {
    const highlighter = new OutputHighlighter((costly) => switchingOff.push(switchOffCostlyRule(costly)));
    highlighter.use(keywordHighlight);
    const line = `${'a'.repeat(8000)}\n`;
    for (let lines = 0; lines < 20; lines++) expect(highlighter.highlight(line)).toBe(line);
    expect(highlighter.highlight('error')).toBe('\x1b[38;2;255;0;0merror\x1b[39m');
  }
  // One report from each highlighter: `highlight` drops the rule when it reports it, so later
  // lines don't report it again.
  expect(switchingOff).toHaveLength(2);
  // The highlighters don't wait for their callback, so the alert and the saved rules can be
  // checked only after this.
  await Promise.all(switchingOff);
  expect(show).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ message: expect.stringContaining('“(a{50}){50}b”') }),
  );
  expect((await getTerminalPreferences()).keywordHighlight.rules.map(({ enabled }) => enabled)).toEqual([
    false,
    true,
  ]);
  await data.remove();
});
