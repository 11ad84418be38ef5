import ClearIcon from '@mui/icons-material/Clear';
import TrendingUpIcon from '@mui/icons-material/TrendingUp';
import Card from '@mui/material/Card';
import IconButton from '@mui/material/IconButton';
import InputAdornment from '@mui/material/InputAdornment';
import ListSubheader from '@mui/material/ListSubheader';
import MenuItem from '@mui/material/MenuItem';
import Select from '@mui/material/Select';
import { styled } from '@mui/material/styles';
import TextField from '@mui/material/TextField';
import Tooltip from '@mui/material/Tooltip';
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { LimitKind } from '../../rules';
import { selectWhenPutBack } from '../../trading/page';
import { readable, selectMenuProps } from '../../ui/page';
import type { MtmCodeOption } from './mtmLimits';

const IDLE_SAVE_MS = 2500;
/** How long the border stays red after a refusal. By then the field shows the level of before again, which is valid. */
const REFUSAL_MS = 5000;

export const LevelCard = styled(Card)({
  justifyContent: 'space-between',
  gap: 8,
  height: 89,
  padding: 8,
  minWidth: 'min-content',
  // Room for two fields with a level of six digits each; longer levels and actions widen the card.
  '& > :last-child': { minWidth: 268 },
});

type Outcome = 'saved' | 'failed' | 'refused';

export interface LevelActions {
  /** An empty text clears the level. */
  saveLevel: (kind: LimitKind, text: string) => Outcome | Promise<Outcome>;
  chooseCode: (kind: LimitKind, code: string) => void;
  toggleTrailing: () => void;
}

interface CodeGroup {
  label: string;
  options: readonly MtmCodeOption[];
}

interface LevelFieldProps {
  kind: LimitKind;
  /** The first word of the accessible names, which tells two cards apart. */
  of?: string;
  /** Empty while none is set. */
  level: string;
  /** The code of the chosen action. While none is chosen, the first of the menu counts. */
  code: string | undefined;
  groups: readonly CodeGroup[];
  isTrailing?: boolean;
  /** A level that is set stands in the accent colour. */
  isAccented?: boolean;
  accepts?: (text: string) => boolean;
  actions: LevelActions;
}

/** One limit on the whole book: its level, and what happens when the level is reached. */
export const LevelField = (props: LevelFieldProps) => {
  const { kind, level, code, groups, isTrailing, isAccented, accepts, actions } = props;
  const name = props.of ? `${props.of} ${kind}` : kind;
  /** What is being typed; nothing while the field shows the record. */
  const [draft, setDraft] = useState<string>();
  const [isRefused, setIsRefused] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  const idle = useRef<ReturnType<typeof setTimeout>>(undefined);
  const lastEdit = useRef(0);
  useEffect(() => () => clearTimeout(idle.current), []);
  const isTyping = draft !== undefined;
  // After a refusal and after Escape, the field shows the level of before. What is typed next replaces that.
  useLayoutEffect(() => {
    if (!isTyping && document.activeElement === field.current) field.current?.select();
  }, [isTyping]);

  const text = draft ?? level;

  const save = async (typed: string) => {
    clearTimeout(idle.current);
    setIsRefused(false);
    const edit = lastEdit.current;
    const outcome = await actions.saveLevel(kind, typed);
    // A user who has typed on meanwhile is not interrupted.
    if (lastEdit.current !== edit) return;
    setIsRefused(outcome === 'refused');
    setDraft(undefined);
    if (outcome === 'refused') idle.current = setTimeout(() => setIsRefused(false), REFUSAL_MS);
    else field.current?.blur();
  };
  const edit = (typed: string) => {
    if (accepts?.(typed) === false) {
      if (!isTyping) selectWhenPutBack(field.current!);
      return;
    }
    lastEdit.current += 1;
    setDraft(typed);
    setIsRefused(false);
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
      label={
        <>
          {kind}
          {kind === 'SL' && level && (
            <TrailingToggle isOn={isTrailing === true} onToggle={actions.toggleTrailing} />
          )}
        </>
      }
      inputRef={field}
      value={text}
      error={isRefused}
      placeholder={kind === 'SL' ? 'Enter SL' : 'Enter TP'}
      onFocus={() => field.current?.select()}
      onChange={({ target }) => edit(target.value)}
      slotProps={{
        // The label holds a button, so it has to take clicks.
        inputLabel: { shrink: true, sx: { pointerEvents: 'auto' } },
        htmlInput: { 'aria-label': name, inputMode: 'decimal', onKeyDown },
        input: {
          endAdornment: (
            <InputAdornment position="end" sx={{ ml: 0 }}>
              {text && (
                <IconButton
                  aria-label={`Clear ${name}`}
                  edge="end"
                  onClick={clear}
                  sx={{ mr: 0, width: 18, height: 18 }}
                >
                  <ClearIcon sx={{ fontSize: 14 }} />
                </IconButton>
              )}
              <CodeSelect
                name={`${name} action`}
                code={code || groups[0]!.options[0]!.code}
                groups={groups}
                onChoose={(chosen) => actions.chooseCode(kind, chosen)}
              />
            </InputAdornment>
          ),
        },
      }}
      sx={{
        minWidth: 'min-content',
        '& .MuiInputBase-root': { px: 0.5, fontSize: 12 },
        '& .MuiInputBase-root > input': {
          flex: '1 0 auto',
          width: `${(text ? Math.max(text.length, 4) : 7) + 0.5}ch`,
          pl: 0.5,
          pr: 0,
          fontWeight: 'bold',
          color: ({ palette }) =>
            isAccented && level && draft === undefined ? readable.primary(palette.mode) : 'inherit',
          '&::placeholder': { fontWeight: 'normal' },
        },
      }}
    />
  );
};

/** Whether the stop loss follows the market. */
const TrailingToggle = ({ isOn, onToggle }: { isOn: boolean; onToggle: () => void }) => {
  const hint = isOn ? 'Click to Enable Fixed SL' : 'Click to Enable SL Trailing';
  return (
    <Tooltip title={hint}>
      <IconButton
        edge="end"
        aria-label={hint}
        aria-pressed={isOn}
        onClick={onToggle}
        sx={{ ml: 0.5, mr: 0, width: 20, height: 20 }}
      >
        <TrendingUpIcon sx={{ fontSize: 18, color: isOn ? 'success.main' : 'text.secondary' }} />
      </IconButton>
    </Tooltip>
  );
};

interface CodeSelectProps {
  name: string;
  code: string;
  groups: readonly CodeGroup[];
  onChoose: (code: string) => void;
}

const CodeSelect = ({ name, code, groups, onChoose }: CodeSelectProps) => {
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
