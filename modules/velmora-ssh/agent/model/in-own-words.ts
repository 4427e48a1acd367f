import type { CallResult, Protocol, Turn } from './protocol.ts';

/**
 * Puts what another model or service has said into plain words, with the results of its calls. Answers of the
 * service asked stay as they came.
 */
export function inOwnWords(turns: Turn[], source: string, { say }: Protocol): Turn[] {
  const foreign = new Map<string, string>();
  const plain: Turn[] = [];
  for (const turn of turns) {
    if (turn.role === 'assistant') {
      foreign.clear();
      if (turn.source === source && turn.parts.length) {
        plain.push(turn);
        continue;
      }
      for (const { id, name, input } of turn.calls) foreign.set(id, `${name} ${input}`);
      if (turn.text.trim()) plain.push({ ...turn, calls: [], parts: say(turn.text) });
    } else if (turn.role === 'results' && foreign.size) {
      addWords(plain, turn.results.map((result) => resultInWords(result, foreign)).join('\n\n'));
    } else if (turn.role === 'user') {
      addWords(plain, turn.text);
    } else {
      plain.push(turn);
    }
  }
  return plain;
}

const resultInWords = ({ id, output }: CallResult, calls: Map<string, string>) =>
  `Result of ${calls.get(id) ?? 'a tool'}:\n${output}`;

/** Some services want user and assistant to take turns. */
function addWords(turns: Turn[], text: string): void {
  const last = turns.at(-1);
  if (last?.role === 'user') turns[turns.length - 1] = { role: 'user', text: `${last.text}\n\n${text}` };
  else turns.push({ role: 'user', text });
}
