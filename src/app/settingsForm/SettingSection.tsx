import Grid, { type GridProps } from '@mui/material/Grid';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { Children, type ReactNode, useId } from 'react';

/** Settings that belong together, under a title. */
export const SettingSection = ({ title, children }: { title: string; children: ReactNode }) => {
  const id = useId();
  return (
    <Stack component="section" aria-labelledby={id} sx={{ gap: 1.5 }}>
      <Typography id={id} component="h3" variant="subtitle2" sx={{ fontWeight: 600 }}>
        {title}
      </Typography>
      {children}
    </Stack>
  );
};

interface AlignedFieldsProps {
  /** How many of twelve columns each field takes. */
  size: GridProps['size'];
  children: ReactNode;
}

export const AlignedFields = ({ size, children }: AlignedFieldsProps) => (
  <Grid container columnSpacing={2} rowSpacing={1.5}>
    {Children.map(children, (field) => field && <Grid size={size}>{field}</Grid>)}
  </Grid>
);
