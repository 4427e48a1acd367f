import { useState } from 'react';
import { consumeZorvaneAuthorization } from '#session/bastion/zorvane-authorizations.ts';
import { SignInReturn } from '#settings/sign-in-return.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { useParameters } from '#ui/navigation/screen.tsx';

export function ZorvaneAuthorizeScreen() {
  const { t } = useTranslation('navigation');
  const { t: common } = useTranslation('common');
  const { state = '' } = useParameters<'/zorvane-authorize'>();
  const [authorization] = useState(() => consumeZorvaneAuthorization(state));
  const isAsset = authorization?.kind === 'asset';
  // The form that has started it closes by itself.
  const showInstances = () => navigation.dismissTo('/zorvane');
  return (
    <SignInReturn
      result={authorization?.promise ?? null}
      waitingLabel={t('routes.completingConnection')}
      failureTitle={t('routes.connectionIncomplete')}
      expired={t('routes.authorizationExpired')}
      action={
        isAsset
          ? { label: common('actions.back'), onPress: navigation.back }
          : { label: t('routes.backToZorvane'), onPress: showInstances }
      }
      onDone={isAsset ? navigation.back : showInstances}
    />
  );
}
