import { lazy, Suspense, useSyncExternalStore } from 'react';
import { editConflictQueue } from '#ui/form/ask-which-to-keep.ts';

// Few ever see it: the first screen doesn't wait for it.
const EditConflictDialog = lazy(() => import('./edit-conflict-dialog.tsx'));

/** Stands once in the app and shows what is asked through `editConflictQueue`. */
export function EditConflictQuestion() {
  const shown = useSyncExternalStore(editConflictQueue.listen, editConflictQueue.shown);
  return (
    shown && (
      <Suspense>
        <EditConflictDialog visible={shown.isOpen} conflict={shown.question} />
      </Suspense>
    )
  );
}
