/*
 * Brings time stamps, milliseconds and texts into a CheckedMoment, and shortens formats for narrow
 * destinations. A time stamp goes through milliseconds, so 25 hours on day 5 become one o'clock on
 * day 6. Bad input comes back as a status beside default fields, so callers must look at the
 * status first.
 */
#include "data/convert/ConvertMoment.h"

#include <algorithm>

CheckedMoment MomentOf(TTimeStamp stamp) {
    if (stamp.Date < 1 || stamp.Time < 0) return {.Status = csInvalidDateTimeValue};
    return MomentOf(JoinMSecs(stamp));  // the time may be longer than a day
}

CheckedMoment MomentOf(double milliseconds) {
    try {
        const auto stamp = SplitMSecs(milliseconds);
        // Day 0 passes here, while a TTimeStamp has to start at day 1.
        if (stamp.Date < 0 || stamp.Time < 0) return {.Status = csInvalidDateTimeValue};
        return {FieldsOf(stamp)};
    } catch (const EConvertError&) {
        return {.Status = csInvalidDateTimeValue};
    }
}

CheckedMoment ParseMoment(const TValueConvertInfo& info, std::string_view text) {
    const bool isNumber = info.Format.empty() && TryParseDouble(text);  // the parser would take 17 for an hour
    const auto parsed = isNumber ? std::nullopt : TryStrToSQLTimeStamp(text, info.Format, *info.FormatSettings);
    if (!parsed) return {.Status = csInvalidDateTimeValue};
    return {.Fields = parsed->Fields, .HasDate = parsed->HasDate, .HasTime = parsed->HasTime};
}

std::string_view TrimDateTimeFormat(std::string_view format, int length) {
    const auto room = static_cast<std::size_t>(std::max(length, 0));
    if (format.size() <= room) return format;
    // Once a mark is dropped nothing more is cut, even if the rest is still longer than the room.
    for (const std::string_view mark : {"AM/PM", "AMPM", "A/P"}) {
        if (format.size() > mark.size() && format.ends_with(mark)) return Trim(format.substr(0, format.size() - mark.size()));
    }
    while (format.size() > room && format.ends_with('z')) format.remove_suffix(1);
    // With room for 9, hh:nn:ss.zzz has lost its three z by now, and the point left at the end
    // goes too.
    if (format.ends_with('.')) format.remove_suffix(1);
    return Trim(format);
}
