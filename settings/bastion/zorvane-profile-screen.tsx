import { RefreshCw } from 'lucide-react';
import { useEffect, useState, useSyncExternalStore } from 'react';
import { listCredentials } from '#core/credentials/credential-store.host.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { isPort } from '#core/is-port.ts';
import { CredentialPickerSheet } from '#hosts/credentials/credential-picker-sheet.tsx';
import { instanceAssetsState } from '#session/bastion/instance-assets.ts';
import {
  type OpenedZorvaneForm,
  openZorvaneForm,
  saveFromZorvaneForm,
} from '#session/bastion/zorvane-form.host.ts';
import {
  getZorvaneProfileLabel,
  normalizeZorvaneProfile,
  type ZorvaneProfile,
} from '#session/bastion/zorvane-profile.ts';
import { GroupedSection } from '#ui/controls/card.tsx';
import { FormNotice } from '#ui/controls/form-notice.tsx';
import { FormPage } from '#ui/controls/form-page.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { typedPort } from '#ui/controls/number-draft.ts';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { SectionHeader } from '#ui/controls/section-header.tsx';
import { SegmentedSettingRow } from '#ui/controls/segmented-setting-row.tsx';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useForm } from '#ui/form/use-form.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import { StoredRecordPage } from '#ui/library/stored-record-page.tsx';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { useParameters } from '#ui/navigation/screen.tsx';
import { useZorvaneConnection } from './use-zorvane-connection.ts';
import { canReach, ZorvaneAccessSettings } from './zorvane-access-settings.tsx';
import styles from './zorvane-profile-screen.module.css';

export function ZorvaneProfileScreen() {
  const { t } = useTranslation('sync');
  const { profileId, newId } = useParameters<'/zorvane-profile'>();
  const id = profileId ?? newId ?? '';
  return (
    <StoredRecordPage
      title={t('zorvane.title')}
      loadingLabel={t('zorvane.loadingProfile')}
      failureTitle={t('zorvane.alerts.readFailed')}
      missing={{
        title: t('zorvane.profileMissingTitle'),
        description: t('zorvane.profileMissingDescription'),
        actionLabel: t('zorvane.backToInstances'),
      }}
      read={async () => {
        const opened = await openZorvaneForm(id);
        return opened.stored || newId ? opened : null;
      }}
    >
      {(opened) => (newId && opened.stored ? <AlreadyConnected /> : <ProfileForm id={id} opened={opened} />)}
    </StoredRecordPage>
  );
}

/** The form of a new instance comes back after the user has allowed the app, while the page was away. */
function AlreadyConnected() {
  const { t } = useTranslation('sync');
  useEffect(() => showInstances(), []);
  return <PageLoadingState label={t('zorvane.loading')} />;
}

/** The browser may have led to another screen above the form. */
const showInstances = () => navigation.dismissTo('/zorvane');

/** A login by ticket keeps the chosen key in sight. */
type ZorvaneDraft = ZorvaneProfile & { login: 'ticket' | 'privateKey' };

const zorvaneDraft = (profile: ZorvaneProfile): ZorvaneDraft => ({
  ...profile,
  login: profile.credentialId ? 'privateKey' : 'ticket',
});

const newProfile = (id: string) => normalizeZorvaneProfile({ id, name: 'Zorvane', sshProxyEnabled: true });

function ProfileForm({ id, opened }: { id: string; opened: OpenedZorvaneForm }) {
  const { stored, isConnected, connecting } = opened;
  const { t } = useTranslation('sync');
  const { t: common } = useTranslation('common');
  const { t: hostText } = useTranslation('hosts');
  const form = useForm(() => zorvaneDraft(connecting ?? stored ?? newProfile(id)));
  const { draft, saving, setMessage } = form;
  const { login, ...profile } = draft;
  const [isReading, setIsReading] = useState(false);
  const { isWaiting, connect, giveUp } = useZorvaneConnection({
    id,
    isRunning: connecting !== null,
    onConnected: showInstances,
    onFailure: (error) => setMessage(translateError(error)),
  });
  const change = (part: Partial<ZorvaneDraft>) => {
    // The page in the browser is about what was entered before.
    if (isWaiting) giveUp();
    form.change(part);
  };
  const { data: credentials } = useLibraryData(listCredentials);
  const credential = credentials?.find(
    ({ id, authType }) => id === profile.credentialId && authType === 'privateKey',
  );

  const instances = useSyncExternalStore(instanceAssetsState.listen, instanceAssetsState.get);
  const needsConnection = !isConnected || normalizeZorvaneProfile(profile).baseUrl !== stored?.baseUrl;
  const canSave =
    profile.baseUrl.trim() !== '' &&
    (profile.sshProxyEnabled || (isPort(String(profile.sshPort)) && isPort(String(profile.rdpPort)))) &&
    (login === 'ticket' || credential !== undefined) &&
    canReach(profile) &&
    !isReading;

  const edited = (of = draft) =>
    normalizeZorvaneProfile({ ...of, credentialId: of.login === 'ticket' ? '' : of.credentialId });
  const startConnecting = () => {
    setMessage(null);
    connect(edited(), stored);
  };
  const store = () =>
    form.save(async (asOpened) => {
      // A form that finds itself connecting began with what was entered before.
      const opened = asOpened(edited(connecting && stored ? zorvaneDraft(stored) : form.opened));
      if (opened) await saveFromZorvaneForm(opened, edited());
    }, showInstances);
  const signInLabel = stored?.accountUsername ? hostText('status.signIn') : t('zorvane.connect');
  const actionLabel = isConnected ? t('zorvane.reconnect') : signInLabel;
  return (
    <FormPage
      title={stored ? t('zorvane.edit', { name: getZorvaneProfileLabel(stored) }) : t('zorvane.add')}
      form={form}
      notice={
        isWaiting && (
          <FormNotice
            text={t('zorvane.waitingForBrowser')}
            busy
            actionLabel={common('actions.cancel')}
            onAction={giveUp}
          />
        )
      }
      saveLabel={needsConnection ? actionLabel : t('zorvane.save')}
      canSave={canSave}
      onSave={() => (needsConnection || !stored ? startConnecting() : store())}
      onBack={navigation.back}
    >
      <section>
        <SectionHeader title={t('zorvane.sections.basic')} />
        <RowGroup longLines>
          <InlineField
            label={t('zorvane.fields.name')}
            value={profile.name}
            onChangeText={(name) => change({ name })}
            placeholder="Zorvane"
            editable={!saving}
          />
          <InlineField
            label={t('zorvane.fields.serviceUrl')}
            required
            value={profile.baseUrl}
            onChangeText={(baseUrl) => change({ baseUrl })}
            placeholder="https://zorvane.example.com"
            inputMode="url"
            editable={!saving}
          />
        </RowGroup>
      </section>
      <section>
        <SectionHeader title={t('zorvane.sections.ssh')} />
        <RowGroup longLines>
          <div>
            <SegmentedSettingRow<typeof login>
              label={t('zorvane.fields.authentication')}
              value={login}
              options={[
                { value: 'ticket', label: t('zorvane.authModes.ticketRecommended') },
                { value: 'privateKey', label: t('zorvane.authModes.privateKey') },
              ]}
              onChange={(next) => change({ login: next })}
            />
            <Text className={styles.hint}>
              {t(login === 'ticket' ? 'zorvane.credentialTicketHint' : 'zorvane.credentialPrivateKeyHint')}
            </Text>
          </div>
          {login === 'privateKey' && (
            <PrivateKeyField
              credentialId={profile.credentialId}
              name={credential && (credential.name || t('zorvane.unnamedCredential'))}
              disabled={saving}
              onSelect={(credentialId) => change({ credentialId })}
            />
          )}
          <SegmentedSettingRow<'proxy' | 'direct'>
            label={t('zorvane.fields.connectionMode')}
            value={profile.sshProxyEnabled ? 'proxy' : 'direct'}
            options={[
              { value: 'proxy', label: t('zorvane.modes.proxy') },
              { value: 'direct', label: t('zorvane.modes.direct') },
            ]}
            onChange={(mode) => change({ sshProxyEnabled: mode === 'proxy' })}
          />
          {!profile.sshProxyEnabled && gatewayFields('ssh')}
          {!profile.sshProxyEnabled && gatewayFields('rdp')}
        </RowGroup>
      </section>
      <section>
        <SectionHeader title={t('zorvane.sections.advanced')} />
        <ZorvaneAccessSettings
          value={profile}
          disabled={saving}
          onChange={change}
          onReadingChange={setIsReading}
        />
      </section>
      {stored && isConnected && (
        <section>
          <SectionHeader title={t('zorvane.sections.authorization')} />
          <RowGroup longLines>
            <Fact label={t('zorvane.fields.account')} value={stored.accountUsername} />
            {stored.accountEmail && <Fact label={t('zorvane.fields.email')} value={stored.accountEmail} />}
            <Fact
              label={t('zorvane.fields.status')}
              value={
                needsConnection || instances[id]?.wantsSignIn
                  ? t('zorvane.reconnectRequired')
                  : common('states.connected')
              }
            />
            {!needsConnection && (
              <SettingsRow
                icon={RefreshCw}
                title={t('zorvane.connectAgain')}
                subtitle={t('zorvane.connectAgainHint')}
                showChevron={false}
                disabled={!canSave || saving}
                onPress={startConnecting}
              />
            )}
          </RowGroup>
        </section>
      )}
    </FormPage>
  );

  function gatewayFields(protocol: 'ssh' | 'rdp') {
    const [host, port] = [`${protocol}Host`, `${protocol}Port`] as const;
    return (
      <GroupedSection key={protocol}>
        <InlineField
          label={t(`zorvane.fields.${host}`)}
          value={profile[host]}
          onChangeText={(text) => change({ [host]: text })}
          placeholder={t('zorvane.useServiceHost')}
          editable={!saving}
        />
        <InlineField
          label={t(`zorvane.fields.${port}`)}
          required
          value={profile[port] ? String(profile[port]) : ''}
          onChangeText={(text) => change({ [port]: typedPort(text) })}
          placeholder={protocol === 'ssh' ? '2022' : '3390'}
          inputMode="numeric"
          editable={!saving}
        />
      </GroupedSection>
    );
  }
}

interface PrivateKeyFieldProps {
  credentialId: string;
  /** Undefined: there is no such key. */
  name: string | undefined;
  disabled: boolean;
  onSelect: (credentialId: string) => void;
}

function PrivateKeyField({ credentialId, name, disabled, onSelect }: PrivateKeyFieldProps) {
  const { t } = useTranslation('sync');
  const [isChoosing, setIsChoosing] = useState(false);
  const nothing = t(credentialId ? 'zorvane.unavailableCredential' : 'zorvane.credentialPlaceholder');
  return (
    <>
      <SelectionFieldRow
        label={t('zorvane.fields.privateKey')}
        required
        value={name ?? nothing}
        disabled={disabled}
        onPress={() => setIsChoosing(true)}
      />
      <CredentialPickerSheet
        visible={isChoosing}
        selectedCredentialId={credentialId}
        onlyKeys
        onSelect={({ id }) => onSelect(id)}
        onClose={() => setIsChoosing(false)}
      />
    </>
  );
}

const Fact = ({ label, value }: { label: string; value: string }) => (
  <div className={styles.fact}>
    <Text className={styles.label}>{label}</Text>
    <Text lines={1} className={styles.value}>
      {value}
    </Text>
  </div>
);
