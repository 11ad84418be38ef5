import Visibility from '@mui/icons-material/Visibility';
import VisibilityOff from '@mui/icons-material/VisibilityOff';
import IconButton from '@mui/material/IconButton';
import { type ComponentProps, useState } from 'react';
import { InputComponent } from '../../ui/page';

/** A password that the user can look at while typing it. */
export const PasswordField = (props: Omit<ComponentProps<typeof InputComponent>, 'type' | 'InputProps'>) => {
  const [isShown, setShown] = useState(false);
  return (
    <InputComponent
      {...props}
      type={isShown ? 'text' : 'password'}
      InputProps={{
        endAdornment: (
          <IconButton
            edge="end"
            aria-label={`${isShown ? 'Hide' : 'Show'} ${props.label.toLowerCase()}`}
            // The button takes no focus: Tab leads on to the next field, and Enter sends the form, also after a look.
            tabIndex={-1}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => setShown(!isShown)}
          >
            {isShown ? <VisibilityOff /> : <Visibility />}
          </IconButton>
        ),
      }}
    />
  );
};
