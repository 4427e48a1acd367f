import { NotesOfKind } from '#core/page-notes.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { onlyHosts, type ScreenParameters } from '#ui/navigation/open-screens.ts';
import type { Path } from '#ui/navigation/paths.ts';
import { screenStack } from '#ui/navigation/screen-stack-state.ts';

export interface FormTexts<Draft> {
  /** What the form began with. */
  opened: Draft;
  draft: Draft;
}

interface LeftForm extends FormTexts<object> {
  /** Empty for the tabs. */
  path: Path | '';
  parameters: ScreenParameters;
}

/** Forms with something unsaved, without their secrets. */
export const leftForms = new NotesOfKind<LeftForm>('forms');

/** A screen may hold several forms, told apart by their `part`. */
export const leftFormId = ({ path, parameters }: Pick<LeftForm, 'path' | 'parameters'>, part = ''): string =>
  [path, JSON.stringify(parameters), part].join(' ');

/** For a page that begins anew, as after the browser was killed. After a reload the form is open anyway. */
export async function reopenLeftForm(): Promise<void> {
  const [, left] = (await leftForms.readAll()).at(-1) ?? [];
  if (left?.path && screenStack.get().open === onlyHosts) navigation.push(left.path, left.parameters);
}
