import { getCredential } from '#core/credentials/credential-store.host.ts';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { NavigationBar } from '#ui/controls/navigation-bar.tsx';
import { Screen } from '#ui/controls/screen.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { StoredRecordPage } from '#ui/library/stored-record-page.tsx';
import { navigation } from '#ui/navigation/navigation.ts';
import { useParameters } from '#ui/navigation/screen.tsx';
import { isDesktopOnly } from './credential-texts.ts';
import { GenerateKeyCredentialForm } from './generate-key-credential-form.tsx';
import { PasswordCredentialForm } from './password-credential-form.tsx';
import { PrivateKeyCredentialForm } from './private-key-credential-form.tsx';

/** Edits the credential that the parameters name, or adds one of their kind. */
export function CredentialFormScreen() {
  const { t } = useTranslation('credentials');
  const { credentialId, kind } = useParameters<'/credential-form'>();
  if (credentialId) return <StoredCredentialForm key={credentialId} id={credentialId} />;
  if (kind === 'password') return <PasswordCredentialForm />;
  if (kind === 'generateKey') return <GenerateKeyCredentialForm />;
  if (kind === 'privateKey') return <PrivateKeyCredentialForm />;
  return <NoForm title={t('title')} why="missing" />;
}

function StoredCredentialForm({ id }: { id: string }) {
  const { t } = useTranslation('credentials');
  const { t: commonText } = useTranslation('common');
  return (
    <StoredRecordPage
      title={t('title')}
      loadingLabel={t('loading')}
      failureTitle={commonText('states.failed')}
      missing={{
        title: t('missing.title'),
        description: t('missing.description'),
        actionLabel: t('missing.action'),
      }}
      read={() => getCredential(id)}
    >
      {(credential) => {
        if (credential.authType === 'password') return <PasswordCredentialForm credential={credential} />;
        if (!isDesktopOnly(credential)) return <PrivateKeyCredentialForm credential={credential} />;
        return <NoForm title={credential.name} why="unavailable" />;
      }}
    </StoredRecordPage>
  );
}

interface NoFormProps {
  title: string;
  why: 'missing' | 'unavailable';
}

/** In place of the form. */
function NoForm({ title, why }: NoFormProps) {
  const { t } = useTranslation('credentials');
  return (
    <Screen>
      <NavigationBar title={title} contentMaxWidth={680} onBack={navigation.back} />
      <EmptyState
        title={t(`${why}.title`)}
        description={t(`${why}.description`)}
        actionLabel={t('missing.action')}
        onAction={navigation.back}
      />
    </Screen>
  );
}
