import { Bell, KeyRound, Plus, Server, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../controls/button.tsx';
import { Card, GroupedSection } from '../controls/card.tsx';
import { EmptyState } from '../controls/empty-state.tsx';
import { IconButton } from '../controls/icon-button.tsx';
import { NavigationAction } from '../controls/navigation-action.tsx';
import { NavigationBar } from '../controls/navigation-bar.tsx';
import { PageHeader } from '../controls/page-header.tsx';
import { PageLoadingState } from '../controls/page-loading-state.tsx';
import { PageScroll } from '../controls/page-scroll.tsx';
import { Screen } from '../controls/screen.tsx';
import { SearchField } from '../controls/search-field.tsx';
import { SectionHeader } from '../controls/section-header.tsx';
import { SettingsRow, SettingsRowDivider } from '../controls/settings-row.tsx';
import { StatusPill } from '../controls/status-pill.tsx';
import { Text } from '../controls/text.tsx';
import styles from './gallery.module.css';

const textVariants = ['title', 'subtitle', 'body', 'label', 'caption', 'code'] as const;
const buttonVariants = ['default', 'danger', 'secondary', 'ghost'] as const;
const tones = ['neutral', 'success', 'warning', 'danger', 'info'] as const;
const nothing = () => {};

export function PageGallery() {
  const [query, setQuery] = useState('');
  const [expanded, setExpanded] = useState(true);
  return (
    <Screen>
      <NavigationBar
        title="A title that is too long for the room between the two"
        subtitle="Production"
        onBack={nothing}
        action={<NavigationAction label="Save" onPress={nothing} />}
      />
      <PageScroll>
        <PageHeader
          title="Hosts"
          subtitle="12 hosts"
          action={<IconButton icon={Plus} accessibilityLabel="Add" appearance="plain" />}
        />
        <SearchField value={query} onChangeText={setQuery} placeholder="Search by name, address, or group" />
        <Card>
          {textVariants.map((variant) => (
            <Text key={variant} variant={variant}>
              {variant}: web-01.example.org
            </Text>
          ))}
        </Card>
        {[{}, { size: 'sm' }, { loading: true }, { disabled: true }, { icon: Trash2 }].map((state) => (
          <div key={JSON.stringify(Object.keys(state))} className={styles.wrap}>
            {buttonVariants.map((variant) => (
              <Button key={variant} variant={variant} label={variant} {...(state as { loading?: boolean })} />
            ))}
          </div>
        ))}
        <div className={styles.wrap}>
          <IconButton icon={Plus} accessibilityLabel="Add" />
          <IconButton icon={Plus} accessibilityLabel="Add" tone="primary" />
          {tones.map((tone) => (
            <StatusPill key={tone} label={tone} tone={tone} />
          ))}
        </div>
        <div>
          <SectionHeader title="Library" detail="4" />
          <GroupedSection style={{ marginTop: 8 }}>
            <SettingsRow
              icon={KeyRound}
              title="Credentials"
              subtitle="Passwords and keys"
              value="12"
              onPress={nothing}
            />
            <SettingsRowDivider />
            <SettingsRow icon={Bell} title="Checking" value="never shown" busy onPress={nothing} />
            <SettingsRowDivider />
            <SettingsRow icon={Server} title="Version" value="1.0.0" />
            <SettingsRowDivider />
            <SettingsRow icon={Trash2} title="Delete everything" destructive onPress={nothing} />
          </GroupedSection>
        </div>
        <GroupedSection>
          <SectionHeader
            title="Production"
            detail="3"
            appearance="row"
            uppercase={false}
            expanded={expanded}
            onPress={() => setExpanded(!expanded)}
          />
        </GroupedSection>
        <EmptyState
          title="Add your first host"
          description="Save SSH and Telnet hosts to quickly open a terminal from here."
          actionLabel="Add host"
          onAction={nothing}
        />
        <PageLoadingState />
      </PageScroll>
    </Screen>
  );
}
