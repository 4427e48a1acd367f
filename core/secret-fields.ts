import { isPlainRecord } from '#contract/plain-record.ts';

/**
 * Whether a field of this name holds a secret. Such a field is noted nowhere, and shown only where the user edits it:
 * new ones need such a name.
 */
export const isSecretField = (name: string): boolean =>
  /password|passphrase|secret|privateKey|apiKey|token$|^mtlsP12Data$|^customHeaders$/i.test(name);

/** A copy that lacks them, however deep they lie. */
export function withoutSecrets<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.map(withoutSecrets) as Value;
  if (!isPlainRecord(value)) return value;
  const shown = Object.entries(value).filter(([name]) => !isSecretField(name));
  return Object.fromEntries(shown.map(([name, part]) => [name, withoutSecrets(part)])) as Value;
}
