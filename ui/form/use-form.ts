import { type SetStateAction, useEffect, useRef, useState } from 'react';
import { isPlainRecord } from '#contract/plain-record.ts';
import { EditConflict, type Opened } from '#core/local-data/edit-conflict.ts';
import { isSame } from '#core/local-data/merge-edit.ts';
import { findRecordNames } from '#core/local-data/record-names.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { NotesOfKind } from '#core/page-notes.ts';
import { withoutSecrets } from '#core/secret-fields.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { askBeforeLeaving } from '#ui/navigation/ask-before-leaving.ts';
import { useBackCloses, useScreenName } from '#ui/navigation/screen.tsx';
import { askWhichToKeep } from './ask-which-to-keep.ts';
import { bindTexts } from './bind-texts.ts';
import { useSaving } from './use-saving.ts';

interface FormTexts<Draft> {
  /** What the form began with. */
  opened: Draft;
  draft: Draft;
  /** When the user began to change it. Milliseconds since 1970. */
  since?: number;
}

/** With something unsaved, without their secrets. */
const leftForms = new NotesOfKind<FormTexts<object>>('forms');

export type Form<Draft extends object> = ReturnType<typeof useForm<Draft>>;

/** What a page or sheet shows of its form. */
export interface FormState {
  /** The save is running: nothing else may start. */
  saving: boolean;
  /** The form stays, as its save is about to end. One that hangs can be left, and goes on. */
  isHeld: boolean;
  /** Why the last one has failed. */
  message: string | null;
  /** Set while the form goes on with what an earlier page has left. */
  discardLeft: (() => void) | null;
  /** Since when that is unsaved. Milliseconds since 1970. */
  leftSince: number | null;
}

/** Tells the store what the form began with, and what the user has decided since. Nothing for a new record. */
export type AsOpened = <Content>(
  content: Content | null | undefined,
  record?: Partial<Content>,
) => Opened<Content> | undefined;

/**
 * The texts of a form and their way into the store. What was typed outlives the page, but for secrets
 * (`isSecretField`): the same form goes on with it in the next one. Saving or leaving the form forgets it. Several forms
 * of one screen are told apart by their `part`.
 */
export function useForm<Draft extends object>(
  first: Draft | (() => Draft),
  { part = '', failureTitle }: { part?: string; failureTitle?: string } = {},
) {
  const id = useScreenName() + part;
  /** `withoutLeft` is what the form would show if an earlier page had not left anything. */
  const [texts, setTexts] = useState<FormTexts<Draft> & { withoutLeft?: Draft }>(() => {
    const opened = typeof first === 'function' ? first() : first;
    return { opened, draft: opened };
  });
  const { opened, draft, since, withoutLeft } = texts;
  const { saving, isHeld, message, setMessage, save } = useSaving(failureTitle);
  const isNoted = useRef(false);
  const isStoring = useRef(false);
  const isLeft = useRef(false);

  const begin = (next: Draft) => {
    setMessage(null);
    setTexts({ opened: next, draft: next });
  };
  const setDraft = (next: SetStateAction<Draft>) => {
    // What was wrong may be right now.
    setMessage(null);
    setTexts((now) => ({
      ...now,
      draft: typeof next === 'function' ? next(now.draft) : next,
      since: now.since ?? Date.now(),
    }));
  };

  useEffect(() => {
    const goOn = async (left: FormTexts<{ id?: string }> | null) => {
      if (!left) return;
      const { id: leftId = '' } = left.draft;
      // Whatever can't be read, what was typed comes back.
      const isStored = leftId !== '' && leftId in (await findRecordNames([leftId]).catch(() => ({})));
      isNoted.current = true;
      setTexts((now) => {
        // On a slow line the user may have begun anew.
        if (now.draft !== now.opened) return now;
        // A new record gets an id of its own: another window may still save the one that it has left.
        const own = 'id' in now.opened && { id: now.opened.id };
        // The last page may have gone before it heard that it had saved.
        const isNew = own && own.id !== leftId;
        if (isNew ? isStored : isSame(withoutSecrets(now.opened), left.draft)) return now;
        const [before, after] = [left.opened, left.draft].map((each) =>
          withSecretsOf(now.opened, { ...each, ...own }),
        );
        const { since = Date.now() } = left;
        return { opened: before as Draft, draft: after as Draft, since, withoutLeft: now.opened };
      });
    };
    leftForms.read(id).then(goOn, () => {});
    isLeft.current = false;
    return () => {
      isLeft.current = true;
      if (isNoted.current && !isStoring.current) leftForms.forget(id);
    };
  }, [id]);

  useEffect(() => {
    const left = withoutSecrets({ opened, draft });
    if (!isSame(left.opened, left.draft)) {
      isNoted.current = true;
      leftForms.write(id, { ...left, ...(since && { since }) });
    } else if (isNoted.current) {
      isNoted.current = false;
      leftForms.forget(id);
    }
  }, [id, opened, draft, since]);

  const hasSecret = !isSame(draft, withSecretsOf(opened, withoutSecrets(draft)));
  useEffect(() => (hasSecret ? askBeforeLeaving() : undefined), [hasSecret]);

  useBackCloses(isHeld, () => {});

  const keepUntilStored = async <Stored>(store: () => Promise<Stored | null>): Promise<Stored | null> => {
    isStoring.current = true;
    try {
      const stored = await store();
      if (stored) {
        isNoted.current = false;
        leftForms.forget(id);
      }
      return stored;
    } finally {
      isStoring.current = false;
    }
  };

  const change = (changes: Partial<Draft>) => setDraft((now) => ({ ...now, ...changes }));
  return {
    opened,
    draft,
    setDraft,
    change,
    field: bindTexts(draft, change),
    /** For a form that stays when it closes: it opens with this. */
    begin,
    saving,
    isHeld,
    message,
    setMessage,
    discardLeft: withoutLeft ? () => begin(withoutLeft) : null,
    leftSince: withoutLeft ? (since ?? null) : null,

    /**
     * For a save with a course of its own: who leaves the form before it fails finds what he typed in the next one. Null:
     * nothing was stored.
     */
    keepUntilStored,

    /**
     * One at a time; the form keeps what was entered when it fails. `done` leaves it, without a result when the user lets
     * the record stay deleted. Who has left it meanwhile is only told of a failure, and finds what he typed in the next one.
     */
    save: <Saved>(
      store: (asOpened: AsOpened) => Promise<Saved>,
      done: (saved: Saved | null) => void,
    ): Promise<void> =>
      save(async () => {
        try {
          const end = await keepUntilStored(() => storeAsDecided(store));
          // It would take the screen below along.
          if (end && !isLeft.current) done(end.saved);
        } catch (error) {
          if (!isLeft.current) throw error;
          await showOperationError(failureTitle ?? i18n.t('errors:saveFailed'), error);
        }
      }),
  };
}

/** Null: the user goes back to the form. */
async function storeAsDecided<Saved>(
  store: (asOpened: AsOpened) => Promise<Saved>,
): Promise<{ saved: Saved | null } | null> {
  let winner: Opened<unknown>['winner'] = null;
  for (;;) {
    try {
      const saved = await store((content, record) => (content ? { content, record, winner } : undefined));
      return { saved };
    } catch (error) {
      if (!(error instanceof EditConflict)) throw error;
      const side = await askWhichToKeep(error);
      if (!side) return null;
      if (side === 'theirs' && error.isDeleted) return { saved: null };
      winner = { of: error.id, side };
    }
  }
}

/** What was noted lacks them. */
function withSecretsOf<Value>(now: Value, noted: unknown): Value {
  if (!isPlainRecord(now) || !isPlainRecord(noted)) return noted as Value;
  const parts = Object.entries(noted).map(([name, part]) => [name, withSecretsOf(now[name], part)]);
  return { ...now, ...Object.fromEntries(parts) };
}
