import Card from '@mui/material/Card';
import Divider from '@mui/material/Divider';
import { setting } from '../../model';
import { gridConfig, gridSelectConfig } from '../../ui/page';
import { useSettingStoreContext } from '../settingStore';
import { NumberSetting, SwitchSetting } from './fields';
import { AlignedFields, SettingSection } from './SettingSection';

export const CopyTradeTab = () => {
  const { formData } = useSettingStoreContext()!;
  const reconciles = setting(formData, 'autoReconcile');
  return (
    <Card>
      <SettingSection title="Reconciliation">
        <AlignedFields size={gridConfig}>
          <SwitchSetting
            name="autoReconcile"
            label="Auto Reconcile"
            info="Automatically compares Family Account positions and fixes mismatches."
          />
          {reconciles && (
            <NumberSetting
              name="reconcileAfter"
              label="Auto Reco. Time (Sec.)"
              info="Time delay before the system runs automatic reconciliation."
              placeholder="Auto Reco. Time"
              unit="Sec."
              error="reconcileAfter"
              hasArrows={false}
            />
          )}
        </AlignedFields>
        {reconciles && (
          <AlignedFields size={gridSelectConfig}>
            <SwitchSetting
              name="autoPendingReconcile"
              label="Auto Reconcile If order Pending"
              info="Allows reconciliation to run even when some orders are still pending."
            />
          </AlignedFields>
        )}
      </SettingSection>
      <Divider />
      <SettingSection title="Orders & Alerts">
        <AlignedFields size={gridSelectConfig}>
          <SwitchSetting
            name="disable_primary"
            label="Disable Primary Broker Order"
            info="Stops placing orders on the primary broker while Family Account logic continues elsewhere."
          />
          <SwitchSetting
            name="systemNotifications"
            label="System Notification"
            info="Shows system-level notifications for important Family Account events and alerts."
          />
        </AlignedFields>
      </SettingSection>
    </Card>
  );
};
