import { InlineField, type InlineFieldProps } from '#ui/controls/inline-field.tsx';

/** A password or token: hidden, and taken as it is typed. */
export const SecretField = (props: Omit<InlineFieldProps, 'secureTextEntry'>) => (
  <InlineField secureTextEntry autoComplete="new-password" {...props} />
);
