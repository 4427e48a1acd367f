/*
 * Chooses the model of a profile and edits the list it is chosen from. The sheet holds a draft of
 * both and the name being typed; its rows only report what was pressed. Fetching and deleting go
 * through `withModels`, so that the chosen model is one of the list or, with an empty list, an
 * empty string. Nothing reaches the caller before the sheet is confirmed.
 */
import { Check, Download, Plus } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { BuiltinProfile } from '#ai/settings/builtin-profile.ts';
import { listAIModels } from '#ai/settings/list-ai-models.host.ts';
import { AI_OFFICIAL_BUILTIN_MODELS } from '#ai/settings/provider-presets.ts';
import { SettingsSection } from '#ai/settings/settings-section.tsx';
import { isCancelledError } from '#core/errors/translate-error.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { belongsToInputMethod } from '#ui/controls/belongs-to-input-method.ts';
import { GroupedSection } from '#ui/controls/card.tsx';
import { Input } from '#ui/controls/form-input.tsx';
import { DoneSheet } from '#ui/controls/form-sheet.tsx';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { SwipeableRow } from '#ui/controls/swipeable-row.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useFreshState } from '#ui/controls/use-fresh-state.ts';
import { HostFormCardDivider } from '#ui/form/host-form-card.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './models-sheet.module.css';

/**
 * Just the two fields this sheet may change. The caller merges them into its own draft, so other
 * edits there stay.
 */
type Models = Pick<BuiltinProfile, 'model' | 'models'>;

interface ModelsSheetProps {
  visible: boolean;
  /**
   * The caller's draft, not the stored profile: an address or key that was just entered already
   * counts when models are fetched.
   */
  profile: BuiltinProfile;
  /**
   * Called on confirming only, right before `onClose`. Closing in another way drops the draft.
   */
  onSave: (models: Models) => void;
  onClose: () => void;
}

export function ModelsSheet({ visible, profile, onSave, onClose }: ModelsSheetProps) {
  const { t } = useTranslation('ai');
  const { t: common } = useTranslation('common');
  const { model, models } = profile;
  const [draft, setDraft] = useFreshState<Models>(visible, { model, models });
  const [text, setText] = useFreshState(visible, '');
  const typed = text.trim();
  // The draft as it would be with the typed name added. With "a" chosen from "a" and "b", typing
  // "c" gives three models and leaves "a" chosen; typing "b" changes nothing, as the set drops the
  // repeat. The typed name becomes the chosen one only where none was.
  const withTyped = typed
    ? { model: draft.model || typed, models: [...new Set([...draft.models, typed])] }
    : draft;
  return (
    <DoneSheet
      visible={visible}
      title={t('profile.model')}
      onSave={() => {
        // Takes a name still standing in the field too, so it isn't lost when the plus wasn't
        // pressed.
        onSave(withTyped);
        onClose();
      }}
      onClose={onClose}
    >
      <GroupedSection>
        <FetchModelsRow profile={profile} onFetched={(models) => setDraft(withModels(draft, models))} />
      </GroupedSection>
      <SettingsSection
        title={t('profile.configuredModels')}
        detail={common('counts.item', { count: draft.models.length })}
      >
        <GroupedSection>
          {draft.models.map((model) => (
            <ModelRow
              key={model}
              model={model}
              selected={model === draft.model}
              onPress={() => setDraft({ ...draft, model })}
              onDelete={() =>
                setDraft(
                  withModels(
                    draft,
                    draft.models.filter((each) => each !== model),
                  ),
                )
              }
            />
          ))}
          <AddModelRow
            text={text}
            onChange={setText}
            onAdd={() => {
              setDraft(withTyped);
              // With an empty field `withTyped` is the draft itself again, so the name can be
              // deleted without coming back on saving.
              setText('');
            }}
          />
        </GroupedSection>
        <Text className={styles.hint}>{t('profile.modelHint')}</Text>
      </SettingsSection>
    </DoneSheet>
  );
}

/** The current one stays while it is among them. */
const withModels = ({ model }: Models, models: string[]): Models => ({
  models,
  model: models.includes(model) ? model : (models[0] ?? ''),
});

/**
 * Asks for the models of the profile and hands them up, where they replace the whole list, names
 * added by hand included. If "a" was chosen and "b" and "c" come back, "b" is chosen; an empty
 * answer leaves none.
 */
function FetchModelsRow({
  profile,
  onFetched,
}: {
  profile: BuiltinProfile;
  onFetched: (models: string[]) => void;
}) {
  const { t } = useTranslation('ai');
  const [busy, setBusy] = useState(false);
  // Null until a first fetch succeeds. Zero is a result of its own and is shown as a count.
  const [loaded, setLoaded] = useState<number | null>(null);
  // A ref, so that the cleanup finds the latest request when the sheet goes, and setting it causes
  // no render.
  const request = useRef<AbortController>(null);
  // Nobody waits for it once the sheet has gone.
  useEffect(() => () => request.current?.abort(), []);

  const fetchModels = async () => {
    const controller = new AbortController();
    // Stands before the wait, or the cleanup would have nothing to abort.
    request.current = controller;
    setBusy(true);
    try {
      const models = await listAIModels(profile, controller.signal);
      // An answer may still arrive after the abort; it must not change the draft any more.
      if (controller.signal.aborted) return;
      onFetched(models);
      setLoaded(models.length);
    } catch (error) {
      // Being cancelled is no failure to show, whether this controller did it or the error itself
      // says so.
      if (!controller.signal.aborted && !isCancelledError(error)) {
        void showOperationError(t('profile.modelsLoadFailed'), error);
      }
    } finally {
      // Runs after the early return and after a failure too, so the row doesn't stay busy.
      setBusy(false);
    }
  };
  return (
    <SettingsRow
      icon={Download}
      title={t('profile.fetchModels')}
      subtitle={
        loaded === null ? t('profile.fetchModelsDescription') : t('profile.modelsLoaded', { count: loaded })
      }
      showChevron={false}
      busy={busy}
      onPress={() => void fetchModels()}
    />
  );
}

interface ModelRowProps {
  model: string;
  selected: boolean;
  onPress: () => void;
  onDelete: () => void;
}

/**
 * Ends with a divider in every case, since the row for adding a model follows the last one.
 */
function ModelRow({ model, selected, onPress, onDelete }: ModelRowProps) {
  const { t } = useTranslation('ai');
  const { t: common } = useTranslation('common');
  return (
    <>
      <SwipeableRow
        actions={[
          {
            label: common('actions.delete'),
            accessibilityLabel: t('profile.deleteModel', { model }),
            tone: 'danger',
            onPress: onDelete,
          },
        ]}
      >
        <button type="button" className={styles.model} aria-pressed={selected} onClick={onPress}>
          <Text lines={2} className={styles.name}>
            {model}
          </Text>
          {selected && <Check size={19} strokeWidth={2.4} className={styles.mark} />}
        </button>
      </SwipeableRow>
      <HostFormCardDivider />
    </>
  );
}

interface AddModelRowProps {
  /**
   * Held by the sheet, which also needs it on confirming.
   */
  text: string;
  onChange: (text: string) => void;
  onAdd: () => void;
}

/**
 * Enter and the plus button do the same, and neither accepts a name of blanks.
 */
function AddModelRow({ text, onChange, onAdd }: AddModelRowProps) {
  const { t } = useTranslation('ai');
  return (
    <div className={styles.add}>
      <Input
        className={styles.input}
        aria-label={t('profile.addModelPlaceholder')}
        placeholder={AI_OFFICIAL_BUILTIN_MODELS[0]}
        enterKeyHint="done"
        value={text}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => {
          // An Enter that belongs to an input method picks a suggestion and doesn't finish the
          // name. With a blank field the key isn't held back, so the sheet may act on it.
          if (event.key !== 'Enter' || belongsToInputMethod(event) || !text.trim()) return;
          // Else the sheet takes it for its own, and closes.
          event.preventDefault();
          onAdd();
        }}
      />
      <IconButton
        icon={Plus}
        accessibilityLabel={t('profile.addModel')}
        disabled={!text.trim()}
        onClick={onAdd}
      />
    </div>
  );
}
