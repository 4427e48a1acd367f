import { ToolFailure } from './tool.ts';

/** The arguments of a call. They are a model's text: anything may be missing or of another kind. */
export interface ToolInput {
  text(name: string): string;
  optionalText(name: string): string | undefined;
  value(name: string): unknown;
}

/** In characters: the user has to see what he decides about, and the page to lay it out. */
const longestText = 100_000;

export function readToolInput(json: string): ToolInput {
  const values = readObject(json);
  const optionalText = (name: string) => {
    const value = values[name];
    if (/^(number|boolean)$/.test(typeof value)) return String(value);
    if (typeof value !== 'string') return undefined;
    if (value.length > longestText) throw new ToolFailure(`The argument "${name}" is too long.`);
    return value;
  };
  return {
    optionalText,
    text(name) {
      const value = optionalText(name);
      if (value === undefined) throw new ToolFailure(`The argument "${name}" is missing.`);
      return value;
    },
    value: (name) => values[name],
  };
}

function readObject(json: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(json || '{}');
    if (value && typeof value === 'object' && !Array.isArray(value)) return value as Record<string, unknown>;
  } catch {
    // The same as any other value.
  }
  throw new ToolFailure('The arguments are not a JSON object.');
}
