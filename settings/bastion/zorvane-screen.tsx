/*
 * Shows the registered instances as a list in which one can be made active, removed or added. The
 * list and the id of the active one arrive together from useLibraryData, and LibraryContent hands
 * both to the function that draws the rows. Choosing a row goes through run, while a deletion goes
 * through a question to the user first. Both act on storage by the profile's id, not on a copy of
 * the list kept here.
 */
import { i18n } from '#core/localization/i18n.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import {
  getZorvaneProfileLabel,
  type ZorvaneInstance,
  type ZorvaneInstances,
} from '#session/bastion/zorvane-profile.ts';
import {
  deleteZorvaneProfile,
  listZorvaneInstances,
  selectZorvaneProfile,
} from '#session/bastion/zorvane-settings.host.ts';
import { askToDelete } from '#ui/alerts/ask-to-delete.ts';
import { useRunning } from '#ui/alerts/use-running.ts';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { SectionHeader } from '#ui/controls/section-header.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { AddButton } from '#ui/library/add-button.tsx';
import { LibraryContent } from '#ui/library/library-content.tsx';
import { LibraryPage } from '#ui/library/library-page.tsx';
import { RowGroup } from '#ui/library/row-group.tsx';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { ProfileRow } from './profile-row.tsx';

/** Its id lets the form find itself again when the page was loaded anew meanwhile. */
const add = () => navigation.push('/zorvane-profile', { newId: createVelmoraId() });

/** The registered instances; the Hosts tab shows the servers of the active one. */
export function ZorvaneScreen() {
  const { t } = useTranslation('sync');
  const { t: common } = useTranslation('common');
  const library = useLibraryData(listZorvaneInstances);
  // Serves as marker and lock at once: the row whose id equals changingId shows the change, and
  // while it is not null every row is disabled, so a second switch can't be started from another
  // row.
  const { running: changingId, run } = useRunning();
  // The id is given to run as the key of the operation, which is what lets the rows compare their
  // own id with changingId. A press on the row that is already active doesn't get here, as
  // onSelect stops at its first condition.
  const select = ({ id }: ZorvaneInstance) =>
    run(id, t('zorvane.alerts.switchFailed'), () => selectZorvaneProfile(id));
  return (
    <LibraryPage title={t('zorvane.title')} action={<AddButton label={t('zorvane.add')} onPress={add} />}>
      <LibraryContent
        library={library}
        loadingLabel={t('zorvane.loading')}
        failureTitle={t('zorvane.alerts.readFailed')}
      >
        {({ profiles, activeProfileId }: ZorvaneInstances) =>
          profiles.length === 0 ? (
            <EmptyState
              title={t('zorvane.emptyTitle')}
              description={t('zorvane.emptyDescription')}
              actionLabel={t('zorvane.add')}
              onAction={add}
            />
          ) : (
            <section>
              <SectionHeader
                title={t('zorvane.instances')}
                detail={common('counts.instance', { count: profiles.length })}
              />
              <RowGroup longLines>
                {profiles.map((profile) => (
                  <ProfileRow
                    key={profile.id}
                    profile={profile}
                    isActive={profile.id === activeProfileId}
                    isChanging={profile.id === changingId}
                    disabled={changingId !== null}
                    onSelect={() => profile.id !== activeProfileId && select(profile)}
                    onDelete={() => confirmDeletion(profile)}
                  />
                ))}
              </RowGroup>
            </section>
          )
        }
      </LibraryContent>
    </LibraryPage>
  );
}

/**
 * Stands outside the component, so it takes its texts from i18n directly and has to name the
 * namespace, as in "sync:", where the hook inside the screen has it preset.
 */
const confirmDeletion = (profile: ZorvaneInstance) =>
  askToDelete({
    title: i18n.t('sync:zorvane.deleteTitle'),
    message: i18n.t('sync:zorvane.deleteDescription', { name: getZorvaneProfileLabel(profile) }),
    record: { kind: 'instance', id: profile.id },
    failureTitle: i18n.t('sync:zorvane.alerts.deleteFailed'),
    // Passed as a function, so that nothing is deleted by merely building the question.
    run: () => deleteZorvaneProfile(profile.id),
  });
