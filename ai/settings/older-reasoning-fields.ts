/*
 * Translates the older reasoning settings of a profile into the fields its provider expects in a
 * request body. The stored protocol picks the form, and an unknown or missing one adds nothing.
 */
import { readText } from '#core/record-reader.ts';

/** Models of Qwen's service that can keep their earlier thoughts. */
const thoughtKeepers = [
  'qwen3.7-max',
  'qwen3.7-max-2026-05-20',
  'qwen3.7-max-preview',
  'qwen3.7-max-2026-05-17',
  'qwen3.7-plus',
  'qwen3.7-plus-2026-05-26',
  'qwen3.6-max-preview',
  'qwen3.6-plus',
  'qwen3.6-plus-2026-04-02',
  'kimi-k2.6',
  'kimi/kimi-k2.6',
];

/** Earlier versions had settings of their own for what a profile now writes into its requests. */
export function requestBodyFromOlderFields(
  profile: Record<string, unknown>,
  model: string,
  maxBudget: number,
): Record<string, unknown> {
  const mode = readText(profile.thinkingMode);
  const effort = readText(profile.reasoningEffort);
  switch (profile.reasoningProtocol) {
    case 'openai':
      return effort ? { reasoning_effort: effort } : {};
    case 'thinking_object':
      if (mode === 'disabled') return { thinking: { type: 'disabled' } };
      // A missing effort and xhigh both become max; high stays high.
      return {
        thinking: { type: mode || 'enabled' },
        reasoning_effort: effort && effort !== 'xhigh' ? effort : 'max',
      };
    case 'qwen': {
      const { thinkingBudget } = profile;
      // With a cap of 131072, a budget of 200000 becomes 131072 and 4096.9 becomes 4096. Zero and
      // below are left out of the body.
      const budget = typeof thinkingBudget === 'number' ? Math.min(Math.trunc(thinkingBudget), maxBudget) : 0;
      // A missing mode counts as on here, although enable_thinking is then not sent.
      const isOn = mode !== 'disabled';
      return {
        ...(mode && { enable_thinking: mode === 'enabled' }),
        ...(isOn && budget > 0 && { thinking_budget: budget }),
        ...(isOn && thoughtKeepers.includes(model.trim().toLowerCase()) && { preserve_thinking: true }),
      };
    }
    default:
      return {};
  }
}
