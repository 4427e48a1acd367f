import type { SyncProxy } from '#contract/ssh/sync-config.ts';
import { defaultGitDirectory } from '#core/cloud-sync/sync-places.ts';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { SettingsToggleRow } from '#ui/controls/settings-toggle-row.tsx';
import { bindTexts } from '#ui/form/bind-texts.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { type DraftProps, settingsOf } from './draft.ts';
import { FieldNote } from './field-note.tsx';
import { SecretField } from './secret-field.tsx';

export function GitHubFields(props: DraftProps) {
  const { t } = useTranslation('sync');
  const { settings, change, field } = settingsOf(props, 'github');
  return (
    <>
      <InlineField
        label={t('settings.fields.githubRepository')}
        required
        inputMode="url"
        placeholder="https://github.com/…"
        {...field('repository')}
      />
      <FolderFields settings={settings} change={change} />
      <SecretField label={t('settings.fields.personalAccessToken')} required {...field('token')} />
      <FieldNote text={t('settings.fields.githubHint')} />
      <ProxyFields of="github" settings={settings} change={change} />
      <FieldNote text={t('settings.fields.githubHistoryWarning')} isWarning />
    </>
  );
}

export function GitFields(props: DraftProps) {
  const { t } = useTranslation('sync');
  const { settings, change, field } = settingsOf(props, 'git');
  return (
    <>
      <InlineField
        label={t('settings.fields.gitRemoteUrl')}
        required
        inputMode="url"
        placeholder="https://git.example.com/…"
        {...field('remoteUrl')}
      />
      <FolderFields settings={settings} change={change} />
      <InlineField
        label={t('settings.fields.username')}
        required
        placeholder={t('settings.fields.gitUsernamePlaceholder')}
        {...field('username')}
      />
      <SecretField label={t('settings.fields.gitPassword')} required {...field('password')} />
      <FieldNote text={t('settings.fields.gitHint')} />
      <ProxyFields of="git" settings={settings} change={change} />
      <FieldNote text={t('settings.fields.gitHistoryWarning')} isWarning />
    </>
  );
}

interface PartProps<Settings> {
  settings: Settings;
  change: (changed: Partial<Settings>) => void;
}

function FolderFields({ settings, change }: PartProps<{ branch: string; dir: string }>) {
  const field = bindTexts(settings, change);
  const { t } = useTranslation('sync');
  return (
    <>
      <InlineField
        label={t('settings.fields.branch')}
        placeholder={t('settings.fields.defaultBranch')}
        {...field('branch')}
      />
      <InlineField
        label={t('settings.fields.syncDirectory')}
        placeholder={defaultGitDirectory}
        {...field('dir')}
      />
    </>
  );
}

function ProxyFields({ of, settings, change }: PartProps<SyncProxy> & { of: 'github' | 'git' }) {
  const field = bindTexts(settings, change);
  const { t } = useTranslation('sync');
  return (
    <>
      <SettingsToggleRow
        title={t(`settings.fields.${of}Proxy`)}
        value={settings.proxyEnabled}
        onValueChange={(proxyEnabled) => change({ proxyEnabled })}
      />
      {settings.proxyEnabled && (
        <>
          <InlineField
            label={t('settings.fields.proxyUrl')}
            required
            inputMode="url"
            placeholder="http://127.0.0.1:7890"
            {...field('proxyUrl')}
          />
          <InlineField
            label={t('settings.fields.proxyUsername')}
            placeholder={t('settings.fields.optional')}
            {...field('proxyUsername')}
          />
          <SecretField
            label={t('settings.fields.proxyPassword')}
            placeholder={t('settings.fields.optional')}
            {...field('proxyPassword')}
          />
          <FieldNote text={t(`settings.fields.${of}ProxyHint`)} />
        </>
      )}
    </>
  );
}
