import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import FormControl from '@mui/material/FormControl';
import FormControlLabel from '@mui/material/FormControlLabel';
import FormHelperText from '@mui/material/FormHelperText';
import FormLabel from '@mui/material/FormLabel';
import MenuItem from '@mui/material/MenuItem';
import Select from '@mui/material/Select';
import Stack from '@mui/material/Stack';
import Switch from '@mui/material/Switch';
import { useId, useRef } from 'react';
import { BrokerServerMapper, isWebServer } from '../../gateway';
import { isOn } from '../../model';
import { useWhenChanged } from '../../model/page';
import { InputComponent, selectMenuProps } from '../../ui/page';
import { returnAddress } from '../login/webLogins';
import type { BrokerForm, FormPlace } from '../records';
import { type FormErrors, proxyFields, switchFieldsOf, textFieldsOf } from './brokerFields';
import { handleBrokerServerChange } from './formRecords';

const MAX_ALIAS_LENGTH = 15;
const NO_PROXY = { host: '', port: '', username: '', password: '' };
const twoColumns = { display: 'grid', gap: 1.5, gridTemplateColumns: { sm: '1fr 1fr' }, alignItems: 'start' };

interface FieldsProps {
  form: BrokerForm;
  errors: FormErrors;
  onChange: (form: BrokerForm) => void;
}

const ServerSelect = ({ form, errors, onChange }: FieldsProps) => {
  const labelId = useId();
  const { brokerServer = '' } = form;
  return (
    <FormControl error={Boolean(errors.brokerServer)}>
      <FormLabel id={labelId} sx={{ mb: 0.5 }}>
        Broker Server
      </FormLabel>
      <Select
        name="brokerServer"
        labelId={labelId}
        displayEmpty
        value={brokerServer}
        onChange={({ target }) => onChange(handleBrokerServerChange(form, target.value))}
        MenuProps={selectMenuProps}
      >
        <MenuItem value="" disabled>
          Select Broker
        </MenuItem>
        {Object.entries(BrokerServerMapper).map(([key, server]) => (
          <MenuItem key={key} value={key}>
            {server?.text}
          </MenuItem>
        ))}
      </Select>
      {errors.brokerServer && <FormHelperText>{errors.brokerServer}</FormHelperText>}
      {isWebServer(brokerServer) && (
        <FormHelperText error={false}>
          <b style={{ userSelect: 'all' }}>{returnAddress(brokerServer)}</b> use as redirect URL
        </FormHelperText>
      )}
    </FormControl>
  );
};

const ProxyFields = ({ form, errors, onChange }: FieldsProps) => (
  <>
    <Alert severity="warning">
      <b>Note:</b> Proxies can impact latency. Ensure your static IP configuration is optimized to avoid
      trading delays.
    </Alert>
    <Box sx={twoColumns}>
      {proxyFields.map(({ part, ...field }) => (
        <InputComponent
          key={part}
          {...field}
          type={part === 'password' ? 'password' : 'text'}
          value={String(form.proxyConfig?.[part] ?? '')}
          errors={errors}
          inputProps={{ autoComplete: 'off' }}
          onChange={({ target }) =>
            onChange({
              ...form,
              proxyConfig: { ...NO_PROXY, ...form.proxyConfig, [part]: target.value.trim() },
            })
          }
        />
      ))}
    </Box>
  </>
);

const LabelledSwitch = (props: { label: string; checked: boolean; onChange: (checked: boolean) => void }) => (
  <FormControlLabel
    label={props.label}
    slotProps={{ typography: { variant: 'body2' } }}
    control={
      <Switch size="small" checked={props.checked} onChange={(_, checked) => props.onChange(checked)} />
    }
  />
);

interface CredentialFieldsProps extends FieldsProps {
  place: FormPlace;
  /** Why the account was not saved; empty before a try. */
  refusal: string;
}

/** The fields that the chosen server asks for. */
export const CredentialFields = ({ place, refusal, ...props }: CredentialFieldsProps) => {
  const { form, errors, onChange } = props;
  const inList = place === 'list';
  const area = useRef<HTMLDivElement>(null);
  // In a low window the first message may be out of sight.
  useWhenChanged([errors], () => area.current?.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus());
  return (
    <Stack
      ref={area}
      sx={{
        gap: 1.5,
        '& .MuiFormLabel-root': { fontSize: 'body2.fontSize' },
        '& .MuiInputBase-root': { height: 36 },
      }}
    >
      <ServerSelect {...props} />
      <Box sx={twoColumns}>
        {textFieldsOf(form, place).map(({ name, label, placeholder, isSecret }) => (
          <InputComponent
            key={name}
            name={name}
            label={label}
            placeholder={placeholder}
            type={isSecret ? 'password' : 'text'}
            value={form[name] ?? ''}
            errors={errors}
            inputProps={{ autoComplete: 'off', maxLength: name === 'tag' ? MAX_ALIAS_LENGTH : undefined }}
            onChange={({ target: { value } }) =>
              onChange({ ...form, [name]: inList && name !== 'tag' ? value.trim() : value })
            }
          />
        ))}
      </Box>
      <Stack direction="row" sx={{ flexWrap: 'wrap', columnGap: 2.5, rowGap: 1, mt: 0.5 }}>
        {switchFieldsOf(form, place).map(({ name, label }) => (
          <LabelledSwitch
            key={name}
            label={label}
            checked={isOn(form[name])}
            onChange={(checked) =>
              onChange({ ...form, [name]: name === 'isDirectCopy' ? checked : Number(checked) })
            }
          />
        ))}
        {inList && (
          <LabelledSwitch
            label="Static IP"
            checked={Boolean(form.hasStaticIp)}
            onChange={(hasStaticIp) => onChange({ ...form, hasStaticIp })}
          />
        )}
      </Stack>
      {form.hasStaticIp && <ProxyFields {...props} />}
      {refusal && <Alert severity="error">{refusal}</Alert>}
    </Stack>
  );
};
