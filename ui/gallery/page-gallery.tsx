import { Bell, Ellipsis, KeyRound, Plus, Server, Trash2, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { i18n } from '#core/localization/i18n.ts';
import { GroupedSection } from '#ui/controls/card.tsx';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { NavigationAction, NavigationSheetIconAction } from '#ui/controls/navigation-action.tsx';
import { NavigationBar } from '#ui/controls/navigation-bar.tsx';
import { NavigationHeader } from '#ui/controls/navigation-header.tsx';
import { PageHeader } from '#ui/controls/page-header.tsx';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { Screen } from '#ui/controls/screen.tsx';
import { SearchField } from '#ui/controls/search-field.tsx';
import { SectionHeader } from '#ui/controls/section-header.tsx';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { StatusPill } from '#ui/controls/status-pill.tsx';
import { RowGroup } from '#ui/library/row-group.tsx';
import { longName, longText } from './sample-texts.ts';

const nothing = () => {};

export function PageGallery() {
  const [query, setQuery] = useState('web');
  const [expanded, setExpanded] = useState(true);
  const save = i18n.t('common:actions.save');
  return (
    <Screen>
      <NavigationBar
        title={longName}
        subtitle={longText}
        onBack={nothing}
        action={<NavigationAction label={save} onPress={nothing} />}
      />
      <PageScroll>
        <NavigationHeader
          title={i18n.t('hosts:form.edit')}
          titleAccessory={<StatusPill label={i18n.t('common:states.ready')} tone="info" />}
          backDisabled
          action={<NavigationAction label={save} loading />}
        />
        <NavigationHeader
          variant="sheet"
          title={i18n.t('hosts:form.picker.group')}
          onBack={nothing}
          action={
            <NavigationSheetIconAction accessibilityLabel={i18n.t('hosts:actions.more')}>
              <Ellipsis size={24} />
            </NavigationSheetIconAction>
          }
        />
        <NavigationHeader
          backHidden
          title={i18n.t('common:states.loading')}
          action={<NavigationAction label={longName} />}
        />
        <PageHeader
          title={i18n.t('hosts:title')}
          center={<StatusPill label={i18n.t('hosts:groups.ungrouped')} tone="info" />}
          action={
            <IconButton icon={Plus} accessibilityLabel={i18n.t('hosts:actions.add')} appearance="plain" />
          }
        />
        <SearchField value={query} onChangeText={setQuery} placeholder={i18n.t('hosts:search.local')} />
        <SearchField value="" onChangeText={nothing} placeholder={i18n.t('hosts:search.remote')} />
        <div>
          <SectionHeader title={i18n.t('settings:rows.credentials')} detail="4" />
          <RowGroup>
            <SettingsRow
              icon={KeyRound}
              title={i18n.t('settings:rows.credentials')}
              subtitle={longText}
              value="12"
              onPress={nothing}
            />
            <SettingsRow icon={Bell} title={longName} value={longName} onPress={nothing} />
            <SettingsRow icon={Bell} title={i18n.t('common:states.loading')} busy onPress={nothing} />
            <SettingsRow icon={Server} title={i18n.t('hosts:form.port')} value="22" />
            <SettingsRow icon={Server} title={i18n.t('hosts:form.sftpTracking')} disabled onPress={nothing} />
            <SettingsRow icon={Trash2} title={i18n.t('hosts:actions.delete')} destructive onPress={nothing} />
            <SettingsRow
              icon={KeyRound}
              imageUrl="/there-is-no-such-picture"
              title={i18n.t('settings:account.title')}
              trailingIcon={TriangleAlert}
              density="compact"
              onPress={nothing}
            />
          </RowGroup>
        </div>
        <SectionHeader title={longName} detail="3" onPress={nothing} />
        <GroupedSection>
          <SectionHeader
            title={i18n.t('hosts:groups.ungrouped')}
            detail="3"
            appearance="row"
            expanded={expanded}
            onPress={() => setExpanded(!expanded)}
          />
        </GroupedSection>
        <EmptyState
          title={i18n.t('hosts:empty.localTitle')}
          description={i18n.t('hosts:empty.localDescription')}
          actionLabel={i18n.t('hosts:actions.add')}
          onAction={nothing}
        />
        <EmptyState compact title={i18n.t('hosts:empty.localSearchTitle')} description={longText} />
        <PageLoadingState />
        <PageLoadingState label={longText} />
      </PageScroll>
    </Screen>
  );
}
