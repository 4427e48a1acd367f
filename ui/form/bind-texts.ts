type TextName<Values> = {
  [Name in keyof Values]-?: Values[Name] extends string
    ? string extends Values[Name]
      ? Name
      : never
    : never;
}[keyof Values];

/** By its name, gives a field the text to show and the way to change it. */
export const bindTexts =
  <Values extends object>(values: Values, change: (changes: Partial<Values>) => void) =>
  (name: TextName<Values>) => ({
    value: values[name] as string,
    onChangeText: (text: string) => change({ [name]: text } as Partial<Values>),
  });
