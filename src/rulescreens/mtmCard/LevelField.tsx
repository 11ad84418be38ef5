import ClearIcon from '@mui/icons-material/Clear';
import IconButton from '@mui/material/IconButton';
import InputAdornment from '@mui/material/InputAdornment';
import ListSubheader from '@mui/material/ListSubheader';
import MenuItem from '@mui/material/MenuItem';
import Select from '@mui/material/Select';
import TextField from '@mui/material/TextField';
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import type { MtmQtyCode } from '../../rules';
import { useSLTargetMTMData } from '../../rules/page';
import { readable, selectMenuProps } from '../../ui/page';
import { type MtmCodeOption, type MtmLimitKind, mtmCodeGroups } from './mtmLimits';
import type { useMtmLimits } from './useMtmLimits';

const IDLE_SAVE_MS = 2500;

interface LevelFieldProps {
  kind: MtmLimitKind;
  label: ReactNode;
  placeholder: string;
  /** Codes that stand right behind the exits of all positions. */
  furtherExits?: readonly MtmCodeOption[];
  limits: ReturnType<typeof useMtmLimits>;
}

/** One limit on the MTM: its level, and what happens when the level is reached. */
export const LevelField = ({ kind, label, placeholder, furtherExits = [], limits }: LevelFieldProps) => {
  const { data: record } = useSLTargetMTMData(kind);
  /** What is being typed; nothing while the field shows the record. */
  const [draft, setDraft] = useState<string>();
  const [isRefused, setIsRefused] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  const idle = useRef<ReturnType<typeof setTimeout>>(undefined);
  const lastEdit = useRef(0);
  useEffect(() => () => clearTimeout(idle.current), []);

  const level = String(record?.value ?? '').replace(/\.00$/, '');
  const text = draft ?? level;

  const save = async (typed: string) => {
    clearTimeout(idle.current);
    setIsRefused(false);
    const edit = lastEdit.current;
    const outcome = await limits.saveLevel(kind, typed);
    // Whoever has typed on meanwhile is not interrupted.
    if (lastEdit.current !== edit) return;
    setIsRefused(outcome === 'refused');
    setDraft(undefined);
    if (outcome !== 'refused') field.current?.blur();
  };
  const edit = (typed: string) => {
    lastEdit.current += 1;
    setDraft(typed);
    clearTimeout(idle.current);
    idle.current = setTimeout(() => void save(typed), IDLE_SAVE_MS);
  };
  const clear = () => {
    lastEdit.current += 1;
    setDraft('');
    void save('');
  };
  const onKeyDown = ({ key }: KeyboardEvent) => {
    if (key === 'Enter') void save(text);
    if (key !== 'Escape') return;
    clearTimeout(idle.current);
    setDraft(undefined);
    setIsRefused(false);
  };

  return (
    <TextField
      size="small"
      fullWidth
      label={label}
      inputRef={field}
      value={text}
      error={isRefused}
      placeholder={placeholder}
      onChange={({ target }) => edit(target.value)}
      slotProps={{
        // The label holds a button of its own.
        inputLabel: { shrink: true, sx: { pointerEvents: 'auto' } },
        htmlInput: { 'aria-label': kind, inputMode: 'decimal', onKeyDown },
        input: {
          endAdornment: (
            <InputAdornment position="end" sx={{ ml: 0, gap: 0.25 }}>
              {text && (
                <IconButton
                  aria-label={`Clear ${kind}`}
                  edge="end"
                  onClick={clear}
                  sx={{ mr: 0, width: 18, height: 18 }}
                >
                  <ClearIcon sx={{ fontSize: 14 }} />
                </IconButton>
              )}
              <CodeSelect
                name={`${kind} action`}
                code={record?.qty || '1'}
                furtherExits={furtherExits}
                onChoose={(code) => limits.chooseCode(kind, code)}
              />
            </InputAdornment>
          ),
        },
      }}
      sx={{
        '& .MuiInputBase-root': { px: 0.5, fontSize: 12 },
        '& .MuiInputBase-root > input': {
          px: 0.5,
          fontWeight: 'bold',
          color: ({ palette }) =>
            kind === 'Target' && level && draft === undefined ? readable.primary(palette.mode) : 'inherit',
          '&::placeholder': { fontWeight: 'normal' },
        },
      }}
    />
  );
};

interface CodeSelectProps {
  name: string;
  code: MtmQtyCode;
  furtherExits: readonly MtmCodeOption[];
  onChoose: (code: MtmQtyCode) => void;
}

const CodeSelect = ({ name, code, furtherExits, onChoose }: CodeSelectProps) => {
  const [exits, ...others] = mtmCodeGroups;
  const groups = [{ ...exits!, options: [...exits!.options, ...furtherExits] }, ...others];
  const chosen = groups.flatMap(({ options }) => options).find((option) => option.code === code);
  return (
    <Select
      variant="standard"
      disableUnderline
      value={code}
      onChange={({ target }) => onChoose(target.value)}
      renderValue={() => chosen?.label ?? code}
      inputProps={{ 'aria-label': name }}
      MenuProps={selectMenuProps}
      sx={{
        flexShrink: 0,
        fontSize: 12,
        backgroundColor: 'transparent',
        '& .MuiSelect-select.MuiSelect-select': { minWidth: 0, p: 0, pr: '14px' },
        '& .MuiSelect-icon': { right: -2, fontSize: 16 },
      }}
    >
      {groups.flatMap(({ label, options }) => [
        <ListSubheader key={label}>{label}</ListSubheader>,
        ...options.map((option) => (
          <MenuItem key={`${label} ${option.label}`} value={option.code} dense>
            {option.label}
          </MenuItem>
        )),
      ])}
    </Select>
  );
};
