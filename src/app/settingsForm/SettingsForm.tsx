import Alert from '@mui/material/Alert';
import Badge from '@mui/material/Badge';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Tab from '@mui/material/Tab';
import Tabs from '@mui/material/Tabs';
import { type ReactNode, type SubmitEvent, useState } from 'react';
import { MaterialUISwitch, readable, useThemeContext } from '../../ui/page';
import { type SettingsFormErrors, useSettingStoreContext } from '../settingStore';
import { CopyTradeTab } from './CopyTradeTab';
import { GeneralTab } from './GeneralTab';
import { RMSTab } from './RMSTab';
import { useSettingsRecord } from './useSettingsRecord';

/** `fields` says which errors belong to fields of the tab. */
const tabs: { label: string; content: ReactNode; fields: (keyof SettingsFormErrors)[] }[] = [
  { label: 'General', content: <GeneralTab />, fields: ['limit', 'auto_refresh_strangle_seconds'] },
  { label: 'RMS', content: <RMSTab />, fields: ['sl', 'target'] },
  { label: 'Family Account', content: <CopyTradeTab />, fields: ['reconcileAfter'] },
];

const PANEL_ID = 'settings-form-panel';
const tabId = (index: number) => `settings-form-tab-${index}`;

export const SettingsForm = () => {
  const { themeMode } = useThemeContext();
  const { isError, isFetching, refetch, isSaving, save, isResetting, reset, question } = useSettingsRecord();
  const [openTab, setOpenTab] = useState(0);

  const handleSubmit = (event: SubmitEvent) => {
    event.preventDefault();
    if (!isSaving) void save();
  };

  return (
    <form noValidate onSubmit={handleSubmit}>
      <Box
        sx={{
          position: 'sticky',
          top: 0,
          zIndex: 1,
          display: 'flex',
          flexWrap: 'wrap',
          alignItems: 'center',
          gap: 1,
          px: 2,
          py: 1,
          borderBottom: 1,
          borderColor: 'divider',
          backgroundColor: 'background.default',
        }}
      >
        <TabRow openTab={openTab} onOpen={setOpenTab} />
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, ml: 'auto' }}>
          <ThemeSwitch />
          <Button variant="outlined" color="error" loading={isResetting} onClick={reset}>
            Reset
          </Button>
          <Button type="submit" variant="contained" loading={isSaving}>
            Save Settings
          </Button>
        </Box>
      </Box>
      {isError && (
        <Alert
          severity="warning"
          action={
            <Button size="small" loading={isFetching} onClick={() => void refetch()}>
              Retry
            </Button>
          }
          sx={{ mx: 2, mt: 2 }}
        >
          The settings cannot be loaded.
        </Alert>
      )}
      <Box
        role="tabpanel"
        id={PANEL_ID}
        aria-labelledby={tabId(openTab)}
        sx={{
          p: 2,
          colorScheme: themeMode,
          '& .MuiInputBase-root': { fontSize: 'body2.fontSize' },
          // A field that gets the focus by the keyboard scrolls out from under the bar.
          '& input, & [role=combobox]': { scrollMarginTop: 88 },
        }}
      >
        {tabs[openTab]?.content}
      </Box>
      {question}
    </form>
  );
};

interface TabRowProps {
  openTab: number;
  onOpen: (tab: number) => void;
}

/** A dot marks the tabs on which something is wrong. */
const TabRow = ({ openTab, onOpen }: TabRowProps) => {
  const { errors } = useSettingStoreContext()!;
  return (
    <Tabs value={openTab} onChange={(_, tab) => onOpen(tab)} aria-label="Kinds of settings">
      {tabs.map(({ label, fields }, index) => (
        <Tab
          key={label}
          id={tabId(index)}
          aria-controls={PANEL_ID}
          label={
            <Badge
              variant="dot"
              invisible={!fields.some((field) => errors[field])}
              sx={({ palette }) => ({
                '& .MuiBadge-badge': { right: -4, backgroundColor: readable.error(palette.mode) },
              })}
            >
              {label}
            </Badge>
          }
        />
      ))}
    </Tabs>
  );
};

const ThemeSwitch = () => {
  const { handleChange } = useSettingStoreContext()!;
  const { themeMode, toggleTheme } = useThemeContext();
  return (
    <MaterialUISwitch
      checked={themeMode === 'dark'}
      slotProps={{ input: { 'aria-label': 'Dark theme' } }}
      onChange={(_, isDark) => {
        toggleTheme();
        handleChange('theme_mode', isDark ? 'dark' : 'light');
      }}
    />
  );
};
