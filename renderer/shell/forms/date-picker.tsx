import { Button, DateField, type DateFieldProps, formatDay } from '../../ui'

/** A day as "yyyy-MM-dd", with today and nothing at hand. With a `name` a native form sends it too. */
export const DatePicker = ({ name, ...props }: DateFieldProps) => (
  <>
    <DateField
      {...props}
      footer={pick => (
        <>
          <Button variant="ghost" size="sm" onClick={() => pick(formatDay(new Date()))}>
            今天
          </Button>
          <Button variant="ghost" size="sm" disabled={!props.value} onClick={() => pick('')}>
            清除
          </Button>
        </>
      )}
    />
    {name && <input type="hidden" name={name} value={props.value} />}
  </>
)
